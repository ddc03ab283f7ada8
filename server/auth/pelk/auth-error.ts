import { cause, redact } from "./network.ts"

export const MESSAGES = {
  paidOnly: "Corvane доступен на платных тарифах",
  sessionExpired: "Сессия Corvane AI завершена — войдите снова: corvane login",
  denied: "Вход отклонён",
  expired: "Код устройства истёк — запустите corvane login --device ещё раз",
  timeout: "Не дождались возврата из браузера. Войдите по коду: corvane login --device",
  browserFallback: "Не получилось вернуться из браузера. Войдите по коду: corvane login --device",
  state: "Ответ входа не совпал с запросом (state) — запустите corvane login ещё раз",
  issuer: "Ответ пришёл не от того сервера авторизации Corvane AI",
  unavailable: "Сервер авторизации Corvane AI недоступен — попробуйте позже",
  noAddress: "This build has no address for Corvane AI. Connect another provider, with an API key or one of your own.",
  noDevice: "Сервер Corvane AI не поддерживает вход по коду устройства",
  missingCode: "Нет кода авторизации",
  usedCode: "Код авторизации уже использован",
  invalidDevice: "Сервер Corvane AI вернул неполный ответ на вход по коду",
  invalidTokens: "Сервер Corvane AI вернул неполный ответ на запрос токена",
  cancelled: "Вход отменён",
  notSignedIn: "Вы не вошли в Corvane AI — войдите: corvane login",
  otherIssuer: "Сохранённый вход относится к другому серверу Corvane AI — войдите снова: corvane login",
  environment:
    "Вход Corvane AI передан через окружение и истёк — обновите KESTRUNE_AUTH_CONTENT и перезапустите Corvane",
} as const

/** Why the user is not signed in, in words for them. */
export class PelkAuthError extends Error {
  override readonly name = "PelkAuthError"
  readonly code: string
  constructor(message: string, code: string) {
    super(redact(message))
    this.code = code
  }
}

export const cancelled = () => new PelkAuthError(MESSAGES.cancelled, "cancelled")

export const explain = (text: string, failure: unknown) => {
  const { code, message } = cause(failure)
  const reason = [message, code].find(Boolean)
  return reason ? `${text} (${reason})` : text
}

// How secrets look. A line can be a whole file that somebody has made for these expressions, so none of them may try
// a long run again from each of its characters: a run is entered only at its start, or has a limit.

const matches = (pattern: RegExp) => (line: string) => pattern.test(line)

const assignment =
  /(?:(?:api|private)[_-]?key|secret|token|password|passwd)["']?[ \t]{0,64}[:=][ \t]{0,64}(["'`]?)([\w./+!@#$%=-]+)/gi
const placeholder = /^(?:\$|example|placeholder|your[_-]|test[_-]|changeme|dummy|redacted)/i

const assignsSecret = (line: string) =>
  line.matchAll(assignment).some(({ 0: whole, 1: quote, 2: value = "", index }) => {
    const rest = line.slice(index + whole.length)
    if (placeholder.test(value)) return false
    return quote ? value.length >= 16 && rest.startsWith(quote) : value.length >= 20 && /^\s*(?:#|$)/.test(rest)
  })

const detectors: ReadonlyArray<readonly [label: string, (line: string) => boolean]> = [
  ["Закрытый ключ", matches(/-----BEGIN (?:[A-Z0-9]{1,20} ){0,3}PRIVATE KEY(?: BLOCK)?-----/)],
  ["Ключ AWS", matches(/\b(?:AKIA|ASIA)[A-Z0-9]{16}\b/)],
  ["Ключ Google API", matches(/\bAIza[\w-]{35}(?![\w-])/)],
  ["Токен GitHub", matches(/\b(?:gh[pousr]_[A-Za-z0-9]{30}|github_pat_\w{30})/)],
  ["Токен GitLab", matches(/\bglpat-[\w-]{20}/)],
  ["Токен Slack", matches(/\bxox[abprs]-[A-Za-z0-9-]{10}/)],
  ["Токен OpenAI или Anthropic", matches(/\bsk-(?:(?:proj|svcacct|admin|ant)-[\w-]{20}|[A-Za-z0-9]{32})/)],
  ["Ключ Stripe", matches(/\b(?:[sr]k_(?:live|test)|whsec)_[A-Za-z0-9]{16}/)],
  ["Токен Telegram-бота", matches(/\b(?:bot)?\d{8,11}:[\w-]{35}(?![\w-])/)],
  ["Токен npm", matches(/\bnpm_[A-Za-z0-9]{36}\b/)],
  ["Токен JWT", matches(/(?<![\w-])eyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10}/)],
  [
    "Строка подключения с паролем",
    matches(/\b(?:postgres(?:ql)?|mysql|mongodb(?:\+srv)?|rediss?|amqps?):\/\/[^\s:/@]+:[^\s/@]+@[^\s/@]/i),
  ],
  ["Токен Bearer", matches(/\bBearer[ \t]+[\w.-]{24}/i)],
  ["Возможный секрет в конфигурации", assignsSecret],
]

/** The label of the first kind of secret that the line holds. */
export const secretIn = (line: string): string | undefined => detectors.find(([, detects]) => detects(line))?.[0]

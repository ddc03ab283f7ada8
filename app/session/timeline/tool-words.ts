// What tools say in one language to the model, and the page in its user's.
import type { UiText, UiTextKey } from "../../ui/i18n.tsx"

type Words = ReadonlyArray<readonly [said: RegExp, key: UiTextKey]>

const errors: Words = [
  [
    /^(File not found|No such (file or )?directory|The working directory does not exist): |^File .+ not found$/,
    "ui.toolWords.missing",
  ],
  [/^Could not find oldString|^Failed to find (context|expected lines)/, "ui.toolWords.notInFile"],
  [/^Found multiple matches for oldString/, "ui.toolWords.ambiguous"],
  [/: changed since you read it\.|^File changed after permission approval/, "ui.toolWords.changed"],
  [/that the read tool hasn't shown you\./, "ui.toolWords.unread"],
  [/ timed out$|^The search takes too long/, "ui.toolWords.slow"],
  [/^Request failed with status code: (?<status>\d+)$/, "ui.toolWords.status"],
  [/^No search service is set up$/, "ui.toolWords.noSearch"],
  [/^(Действие отменено|Desktop action aborted)\.$/, "ui.toolWords.cancelled"],
]
/** Whole texts: any other program's output stays as it is. */
const outputs: Words = [
  [/^Предпросмотр доступен по кнопке в чате\.$/, "ui.toolWords.preview"],
  [/^Локальный сервер перенаправляет на (?<address>\S+)\. Укажите этот адрес\.$/, "ui.toolWords.previewElsewhere"],
  [
    /^Локальный сервер не вернул доступную HTML-страницу\. Проверьте адрес и запуск сервера\.$/,
    "ui.toolWords.previewNoPage",
  ],
  [
    /^Укажите локальный адрес HTTP\(S\) или относительный путь к HTML-файлу проекта\.$/,
    "ui.toolWords.previewNoAddress",
  ],
  [/^HTML-файл отсутствует, пуст или находится за пределами проекта\.$/, "ui.toolWords.previewNoFile"],
]

const translate = (words: Words) => (ui: UiText, text: string) => {
  for (const [said, key] of words) {
    const found = said.exec(text)
    if (found) return ui.t(key, found.groups)
  }
  return undefined
}
/** A heading; nothing for an error that isn't known. */
export const errorInWords = translate(errors)
export const outputInWords = translate(outputs)

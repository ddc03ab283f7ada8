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
  [/that the read tool hasn't shown you\.|, and you may not know them all\./, "ui.toolWords.unread"],
  [/ timed out$|^The search takes too long/, "ui.toolWords.slow"],
  [/^Request failed with status code: (?<status>\d+)$/, "ui.toolWords.status"],
  [/^The connection broke off after the order had left\./, "ui.toolWords.openOrder"],
  [/^There is no tool \S+\.( There are: |$)/, "ui.toolWords.noTool"],
  [/^No search service is set up$/, "ui.toolWords.noSearch"],
  [/^(Действие отменено|Desktop action aborted)\.$/, "ui.toolWords.cancelled"],
]
/** Whole texts: any other program's output stays as it is. */
const outputs: Words = [
  [/^The preview is offered by a button in the chat\b/, "ui.toolWords.preview"],
  [/^The local server redirects to (?<address>\S+)\. Give that address\.$/, "ui.toolWords.previewElsewhere"],
  [/^No HTML page came from that address\./, "ui.toolWords.previewNoPage"],
  [/^Give a local HTTP\(S\) address, or the path of an HTML file/, "ui.toolWords.previewNoAddress"],
  [/^The HTML file isn't there, is empty, or lies outside the project\.$/, "ui.toolWords.previewNoFile"],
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

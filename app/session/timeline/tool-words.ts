// What tools say in one language to the model, and the page in its user's.
import type { ToolReason, ToolState } from "../../../contract/message.ts"
import type { UiText, UiTextKey } from "../../ui/i18n.tsx"
import { errorOf } from "./rows/tool-call.ts"

/** What older servers said, which stored no reason. */
const said: ReadonlyArray<readonly [words: RegExp, reason: ToolReason]> = [
  [
    /^(File not found|No such (file or )?directory|The working directory does not exist): |^File .+ not found$/,
    "missing",
  ],
  [/^Could not find oldString|^Failed to find (context|expected lines)|^The indentation of the quoted/, "notInFile"],
  [/^Found multiple (exact )?matches for oldString|^The change fits several places/, "ambiguous"],
  [/: changed since you read it\.|^File changed after permission approval/, "changed"],
  [/that the read tool hasn't shown you\.|, and you may not know them all\./, "unread"],
  [/ timed out$|^The search takes too long/, "slow"],
  [/^Request failed with status code: \d+$/, "status"],
  [/^The connection broke off after the order had left\./, "openOrder"],
  [/^There is no tool \S+\.( There are: |$)/, "noTool"],
  [/^No search service is set up$/, "noSearch"],
  [/^(Действие отменено|Desktop action aborted)\.$/, "cancelled"],
]
/** A heading; nothing for an error without a known reason. */
export const errorInWords = (ui: UiText, state: ToolState): string | undefined => {
  const error = errorOf(state)
  const reason = state.status === "error" ? state.reason : undefined
  const known = reason ?? said.find(([words]) => words.test(error))?.[1]
  return known && ui.t(`ui.toolWords.${known}`, { status: /\d+$/.exec(error)?.[0] ?? "" })
}

/** Whole texts: any other program's output stays as it is. */
const outputs: ReadonlyArray<readonly [said: RegExp, key: UiTextKey]> = [
  [/^The preview is offered by a button in the chat\b/, "ui.toolWords.preview"],
  [/^The local server redirects to (?<address>\S+)\. Give that address\.$/, "ui.toolWords.previewElsewhere"],
  [/^No HTML page came from that address\./, "ui.toolWords.previewNoPage"],
  [/^Give a local HTTP\(S\) address, or the path of an HTML file/, "ui.toolWords.previewNoAddress"],
  [/^The HTML file isn't there, is empty, or lies outside the project\.$/, "ui.toolWords.previewNoFile"],
]

export const outputInWords = (ui: UiText, text: string): string | undefined => {
  for (const [said, key] of outputs) {
    const found = said.exec(text)
    if (found) return ui.t(key, found.groups)
  }
  return undefined
}

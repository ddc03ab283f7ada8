// Orders for a terminal interface that is attached to the server. The desktop pages ignore them.
import { Schema } from "effect"
import { PositiveInt } from "./config.ts"
import { define, inventory } from "./event.ts"
import { SessionID } from "./identifier.ts"

const KnownCommand = Schema.Literals([
  "session.list",
  "session.new",
  "session.share",
  "session.interrupt",
  "session.compact",
  "session.page.up",
  "session.page.down",
  "session.line.up",
  "session.line.down",
  "session.half.page.up",
  "session.half.page.down",
  "session.first",
  "session.last",
  "prompt.clear",
  "prompt.submit",
  "agent.cycle",
])

/** The names that commands had before. */
export const commandAliases: ReadonlyMap<string, typeof KnownCommand.Type> = new Map([
  ["session_new", "session.new"],
  ["session_share", "session.share"],
  ["session_interrupt", "session.interrupt"],
  ["session_compact", "session.compact"],
  ["messages_page_up", "session.page.up"],
  ["messages_page_down", "session.page.down"],
  ["messages_line_up", "session.line.up"],
  ["messages_line_down", "session.line.down"],
  ["messages_half_page_up", "session.half.page.up"],
  ["messages_half_page_down", "session.half.page.down"],
  ["messages_first", "session.first"],
  ["messages_last", "session.last"],
  ["agent_cycle", "agent.cycle"],
])

export const TuiPromptAppend = define({ type: "tui.prompt.append", schema: { text: Schema.String } })
export const TuiCommandExecute = define({
  type: "tui.command.execute",
  schema: { command: Schema.Union([KnownCommand, Schema.String]) },
})
export const TuiToastShow = define({
  type: "tui.toast.show",
  schema: {
    title: Schema.optional(Schema.String),
    message: Schema.String,
    variant: Schema.Literals(["info", "success", "warning", "error"]),
    /** In milliseconds. */
    duration: Schema.optional(PositiveInt),
  },
})
export const TuiSessionSelect = define({ type: "tui.session.select", schema: { sessionID: SessionID } })
export const tuiEvents = inventory(TuiPromptAppend, TuiCommandExecute, TuiToastShow, TuiSessionSelect)

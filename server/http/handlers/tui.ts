// Remote control of a terminal interface: each order is an event of the request's directory.
import { Effect, Schema } from "effect"
import type { Fields } from "../../../contract/client.ts"
import { EmptyBadRequest } from "../../../contract/errors.ts"
import { SessionID } from "../../../contract/identifier.ts"
import {
  commandAliases,
  TuiCommandExecute,
  TuiPromptAppend,
  TuiSessionSelect,
  TuiToastShow,
} from "../../../contract/tui.ts"
import { EventV2Bridge } from "../../runtime/store/event-bridge.ts"
import { Session } from "../../session/session.ts"
import { badRequest, refuse } from "../errors.ts"
import type { Handlers } from "../handler.ts"
import { toastDuration } from "../settings.ts"

const append = (data: Fields<"tui.appendPrompt">) => EventV2Bridge.use(({ publish }) => publish(TuiPromptAppend, data))
const execute = (command: string) => EventV2Bridge.use(({ publish }) => publish(TuiCommandExecute, { command }))
const toast = ({ duration = toastDuration, ...data }: Fields<"tui.showToast">) =>
  EventV2Bridge.use(({ publish }) => publish(TuiToastShow, { ...data, duration }))
const select = (data: { readonly sessionID: SessionID }) =>
  EventV2Bridge.use(({ publish }) => publish(TuiSessionSelect, data))

const publishAny = Effect.fnUntraced(function* ({ type, properties }: Fields<"tui.publish">) {
  const read = <Data>(schema: Schema.Codec<Data, unknown>) =>
    Effect.mapError(Schema.decodeUnknownEffect(schema)(properties), ({ message }) => badRequest("Payload", message))
  if (type === TuiPromptAppend.type) yield* append(yield* read(TuiPromptAppend.data))
  if (type === TuiCommandExecute.type) yield* execute((yield* read(TuiCommandExecute.data)).command)
  if (type === TuiToastShow.type) yield* toast(yield* read(TuiToastShow.data))
  if (type === TuiSessionSelect.type) yield* select(yield* read(TuiSessionSelect.data))
})

const selectSession = Effect.fnUntraced(function* ({ sessionID }: Fields<"tui.selectSession">) {
  if (!Schema.is(SessionID)(sessionID)) return yield* refuse(EmptyBadRequest)
  yield* (yield* Session).get(sessionID)
  yield* select({ sessionID })
})

const order = <E, R>(name: string, task: Effect.Effect<unknown, E, R>) =>
  task.pipe(Effect.as(true as const), Effect.withSpan(`TuiHttpApi.${name}`))

export const tuiHandlers = {
  "tui.appendPrompt": (input) => order("appendPrompt", append(input)),
  "tui.openHelp": () => order("openHelp", execute("help.show")),
  "tui.openSessions": () => order("openSessions", execute("session.list")),
  "tui.openThemes": () => order("openThemes", execute("theme.list")),
  "tui.openModels": () => order("openModels", execute("model.list")),
  "tui.submitPrompt": () => order("submitPrompt", execute("prompt.submit")),
  "tui.clearPrompt": () => order("clearPrompt", execute("prompt.clear")),
  "tui.executeCommand": ({ command }) => order("executeCommand", execute(commandAliases.get(command) ?? command)),
  "tui.showToast": (input) => order("showToast", toast(input)),
  "tui.publish": (input) => order("publish", publishAny(input)),
  "tui.selectSession": (input) => order("selectSession", selectSession(input)),
  // Nothing in this server makes control requests. So the queue is always empty: the long poll lasts until its client
  // leaves, and nobody waits for an answer.
  "tui.controlNext": () => Effect.withSpan(Effect.never, "TuiHttpApi.controlNext"),
  "tui.controlResponse": () => order("controlResponse", Effect.void),
} satisfies Handlers

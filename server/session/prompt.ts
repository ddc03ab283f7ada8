import { Context, Schema } from "effect"
import type { Effect } from "effect"
import type { SessionID } from "../../contract/identifier.ts"
import type { Prompt, WithParts } from "../../contract/message.ts"
import type { SessionNotFoundError } from "./session.ts"
import { unbound } from "../runtime/node.ts"

/** A prompt that could not be stored; the session's "session.error" says the same. */
export class PromptError extends Schema.TaggedError<PromptError>()("PromptError", { message: Schema.String }) {}

/** Where every turn of a session begins. */
export class SessionPrompt extends Context.Service<
  SessionPrompt,
  {
    /** Stores the prompt and waits for the answer, or for the message itself with `noReply`. */
    readonly prompt: (
      input: Prompt & { readonly sessionID: SessionID },
    ) => Effect.Effect<WithParts, PromptError | SessionNotFoundError>
    /** Ends whatever the session is doing. */
    readonly cancel: (sessionID: SessionID) => Effect.Effect<void>
  }
>()("@kestrune/SessionPrompt") {}

export const sessionPromptNode = unbound(SessionPrompt, "global")

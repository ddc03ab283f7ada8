// What goes with a prompt beside its words, and comes back with them: by an undo, in a fork and out of the queue.
import { batch } from "solid-js"
import type { Part, UserMessage } from "../../../contract/message.ts"
import { parseStrategyRequest } from "../../../contract/strategy.ts"
import type { Local } from "../../state/local.ts"
import type { PromptStateValue } from "../../state/prompt-state.ts"
import type { PromptDraft } from "./draft.ts"

export type SentWith = Pick<PromptDraft, "agent" | "model" | "variant" | "skill" | "strategy">

export const sentWith = ({ agent, model }: UserMessage, parts: ReadonlyArray<Part>): SentWith => {
  const notes = parts.flatMap((part) => (part.type === "text" && part.metadata ? [part.metadata] : []))
  const skills = notes.flatMap(({ corvaneSkill: name }) => (typeof name === "string" ? [{ name }] : []))
  const { variant, providerID, modelID } = model
  return {
    agent,
    model: { providerID, modelID },
    variant,
    skill: skills.length ? skills : undefined,
    strategy: notes.flatMap(({ corvaneStrategy }) => parseStrategyRequest(corvaneStrategy) ?? [])[0],
  }
}

type Chosen = { [Name in keyof SentWith]?: SentWith[Name] | null | undefined }

/** What the next prompt of the session on the screen goes with. */
export const chosen = (target: PromptStateValue, local: Local): Chosen => ({
  agent: local.agent.current()?.name,
  model: local.model.reference(),
  variant: local.model.variant.selected(),
  skill: target.skill.current(),
  strategy: target.strategy.current(),
})

/** For the next prompt of that session. */
export const choose = (choice: Chosen, target: PromptStateValue, local: Local, sessionID: string): void =>
  batch(() => {
    const { agent, model, variant = null, skill, strategy } = choice
    local.session.choose(sessionID, { ...(agent && { agent }), ...(model && { model }), variant })
    target.skill.set(skill ?? undefined)
    target.strategy.set(strategy ?? undefined)
  })

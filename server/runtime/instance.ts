// Which project directory the running code works for.
import { Context, Effect } from "effect"
import type { Project } from "../../contract/project.ts"

export interface InstanceContext {
  /** The directory that is served: absolute, links resolved. */
  readonly directory: string
  /** The root of the checkout that contains it. */
  readonly worktree: string
  readonly project: Project
}

/** `undefined` outside every instance. */
export const CurrentInstance = Context.Reference<InstanceContext | undefined>("@kestrune/CurrentInstance", {
  defaultValue: () => undefined,
})
/** The identifier of the workspace that the code works for, if any. */
export const CurrentWorkspace = Context.Reference<string | undefined>("@kestrune/CurrentWorkspace", {
  defaultValue: () => undefined,
})

/** The current instance, for code that only makes sense inside one. */
export const requireInstance: Effect.Effect<InstanceContext> = Effect.filterOrElse(
  CurrentInstance,
  (instance) => instance !== undefined,
  () => Effect.die(new Error("This runs only for a project directory")),
)

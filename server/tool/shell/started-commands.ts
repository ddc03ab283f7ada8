// The process groups of commands, for what they leave in the background.
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../../runtime/node.ts"
import { contains } from "../../runtime/system/path.ts"
import { groupExists, stopGroup } from "../../runtime/system/process.ts"
import { settings } from "../settings.ts"

/** The groups of every scope: a server that ends without closing its scopes leaves no command behind either. */
const all = new Set<Set<number>>()
process.once("exit", () => {
  for (const groups of all) for (const group of groups) void stopGroup(group, 0)
})

/** Ends when nothing of it is left: it may tidy up before. */
export const stopCommand = async (group: number | undefined): Promise<void> => {
  if (group !== undefined) await stopGroup(group, settings.commandGrace)
}

const makeCommands = () => {
  const groups = new Set<number>()
  all.add(groups)
  let timer: NodeJS.Timeout | undefined
  // the system gives the number of a group that has ended to somebody else
  const forget = () => {
    for (const group of groups) if (!groupExists(group)) groups.delete(group)
    if (groups.size) return
    clearInterval(timer)
    timer = undefined
  }
  return {
    started: (group: number | undefined, exited: Promise<unknown>) => {
      if (group === undefined) return
      groups.add(group)
      // there the number is only the program's own, and soon somebody else's
      if (process.platform === "win32") void exited.finally(() => groups.delete(group)).catch(() => {})
      timer ??= setInterval(forget, settings.backgroundCheck).unref()
    },
    end: async () => {
      clearInterval(timer)
      await Promise.all([...groups].map((group) => stopGroup(group, settings.commandGrace)))
      all.delete(groups)
    },
  }
}
type Commands = ReturnType<typeof makeCommands>

/** What these leave in the background ends with the scope. */
export const startedCommands = Effect.acquireRelease(Effect.sync(makeCommands), ({ end }) => Effect.promise(end))

/**
 * Those of each folder. A program that the agent has left running goes on while the folder's services are built anew, as
 * after a change of the configuration: it ends with the server.
 */
export class StartedCommands extends Context.Service<
  StartedCommands,
  {
    readonly in: (directory: string) => Pick<Commands, "started">
    /** Before the folder goes. */
    readonly endWithin: (directory: string) => Effect.Effect<void>
  }
>()("@kestrune/StartedCommands") {}

export const startedCommandsNode = makeGlobalNode({
  service: StartedCommands,
  implementation: Layer.effect(
    StartedCommands,
    Effect.gen(function* () {
      const places = new Map<string, Commands>()
      const end = (isMeant: (directory: string) => boolean) =>
        Effect.promise(async () => {
          const found = [...places].filter(([directory]) => isMeant(directory))
          for (const [directory] of found) places.delete(directory)
          await Promise.all(found.map(([, commands]) => commands.end()))
        })
      yield* Effect.addFinalizer(() => end(() => true))
      return StartedCommands.of({
        in: (directory) => {
          const commands = places.get(directory) ?? makeCommands()
          places.set(directory, commands)
          return commands
        },
        endWithin: (directory) => end((place) => contains(directory, place)),
      })
    }),
  ),
})

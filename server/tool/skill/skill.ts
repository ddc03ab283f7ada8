import { Context, Effect, Fiber, Layer, Schema } from "effect"
import { basename, dirname, join, resolve } from "node:path"
import { builtInLocation } from "../../../contract/skill.ts"
import type { SkillInfo } from "../../../contract/skill.ts"
import { Config, configNode } from "../../runtime/config/config.ts"
import { instanceSources, projectFolders } from "../../runtime/config/sources.ts"
import { RuntimeFlags, runtimeFlagsNode } from "../../runtime/flag.ts"
import { Global, globalNode } from "../../runtime/global.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import { makeInstanceState } from "../../runtime/project/instance-state.ts"
import type { InstanceContext } from "../../runtime/project/instance.ts"
import { FSUtil, fsUtilNode } from "../../runtime/system/file-system.ts"
import { appProcessNode } from "../../runtime/system/process.ts"
import { settings } from "../settings.ts"
import { SkillDiscovery, skillDiscoveryNode } from "./discovery.ts"
import { builtInSkills, byName, readSkills } from "./skill-files.ts"

class SkillNotFoundError extends Schema.TaggedError<SkillNotFoundError>()("Skill.NotFoundError", {
  message: Schema.String,
}) {}

/** The skills of the instance. Those of an index that is slow or away come from the cache. */
export class Skill extends Context.Service<
  Skill,
  {
    readonly all: () => Effect.Effect<ReadonlyArray<SkillInfo>>
    readonly require: (name: string) => Effect.Effect<SkillInfo, SkillNotFoundError>
  }
>()("@kestrune/Skill") {}

const layer = Layer.effect(
  Skill,
  Effect.gen(function* () {
    const config = yield* Config
    const files = yield* FSUtil
    const discovery = yield* SkillDiscovery
    const global = yield* Global
    const { disableExternalSkills, disableClaudeCodeSkills } = yield* RuntimeFlags
    const external = disableExternalSkills ? [] : [...(disableClaudeCodeSkills ? [] : [".claude"]), ".agents"]

    const read = (folders: ReadonlyArray<string>) =>
      Effect.forEach(
        folders,
        (folder) => readSkills(files, folder, "**/SKILL.md", (location) => basename(dirname(location))),
        {
          concurrency: "unbounded",
        },
      ).pipe(Effect.map((skills) => skills.flat()))

    /** Of two skills with one name the later wins. */
    const localFolders = Effect.fnUntraced(function* (instance: InstanceContext, paths: ReadonlyArray<string>) {
      const directories = (yield* instanceSources(instance)).flatMap((source) =>
        source.type === "directory" ? [source.path] : [],
      )
      return [
        ...[global.home, ...projectFolders(instance)].flatMap((place) =>
          external.map((name) => join(place, name, "skills")),
        ),
        ...directories.flatMap((directory) => [join(directory, "skill"), join(directory, "skills")]),
        ...paths.map((path) =>
          resolve(
            instance.directory,
            path.replace(/^~(?=[\\/]|$)/, () => global.home),
          ),
        ),
      ]
    })

    const state = yield* makeInstanceState(
      Effect.fnUntraced(function* (instance) {
        const { paths = [], urls = [] } = (yield* Effect.orDie(config.get())).skills ?? {}
        const cached = (url: string) => Effect.flatMap(discovery.cached(url), read)
        const remote = yield* Effect.forEach(urls, cached)
        const pull = Effect.fnUntraced(function* (url: string, index: number) {
          yield* discovery.pull(url)
          remote[index] = yield* cached(url)
        })
        const pulling = yield* Effect.forkScoped(Effect.forEach(urls, pull, { concurrency: "unbounded" }))
        const builtIn = (yield* builtInSkills).map((skill) => ({ ...skill, location: builtInLocation }))
        const local = yield* read(yield* localFolders(instance, paths))
        yield* Effect.timeoutOption(Fiber.await(pulling), settings.skillDownload.wait)
        return () => byName([...builtIn, ...local, ...remote.flat()])
      }),
    )
    const all = Effect.fn("Skill.all")(() => Effect.map(state.get, (current) => current()))

    return Skill.of({
      all,
      require: Effect.fn("Skill.require")(function* (name) {
        const skills = yield* all()
        const names = skills.map(({ name }) => name).join(", ")
        return (
          skills.find((skill) => skill.name === name) ??
          (yield* new SkillNotFoundError({ message: `Skill "${name}" not found. Available skills: ${names}` }))
        )
      }),
    })
  }),
)

export const skillNode = makeGlobalNode({
  service: Skill,
  implementation: layer,
  dependencies: [configNode, fsUtilNode, appProcessNode, skillDiscoveryNode, globalNode, runtimeFlagsNode],
})

import { symlinkSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect, Layer } from "effect"
import { makeProject } from "../../../testkit/fixtures/project.ts"
import { compile, makeLocationNode } from "../../runtime/node.ts"
import { Location, locationNode } from "../../runtime/project/instance.ts"
import { LocationMutation, locationMutationNode } from "./location-mutation.ts"

const withProject = <A, E>(task: (project: ReturnType<typeof makeProject>) => Effect.Effect<A, E, LocationMutation>) =>
  Effect.acquireUseRelease(
    Effect.sync(makeProject),
    (project) => {
      const { directory } = project
      const implementation = Layer.succeed(Location, { directory, project: { id: "p", directory } })
      const services = compile(locationMutationNode, [
        [locationNode, makeLocationNode({ service: Location, implementation })],
      ])
      return Effect.provide(task(project), services)
    },
    ({ remove }) => Effect.sync(remove),
  )

it.live("a path means one file inside the location, or one outside", () =>
  withProject(({ directory, outside }) =>
    Effect.gen(function* () {
      const { resolve } = yield* LocationMutation
      symlinkSync(join(outside, "none.txt"), join(directory, "leads-out.txt"))
      symlinkSync("src/none.ts", join(directory, "leads-in.ts"))
      const inside = (name: string, resource = name) => ({ canonical: join(directory, resource), resource })
      const beyond = (name: string) => {
        const canonical = join(outside, name)
        return { canonical, resource: canonical }
      }
      const cases: ReadonlyArray<readonly [path: string, expected: object | string]> = [
        [".", { canonical: directory, resource: "." }],
        ["src/new/deep.txt", inside("src/new/deep.txt")],
        ["inside.ts", inside("inside.ts", "src/main.ts")],
        [join(directory, "marked.txt"), inside("marked.txt")],
        ["../outside/secret.txt", "relative_escape"],
        ["link.txt", "location_escape"],
        ["linked/new.txt", "location_escape"],
        ["leads-out.txt", "location_escape"],
        ["leads-in.ts", inside("leads-in.ts", "src/none.ts")],
        ["marked.txt/new.txt", "non_directory_ancestor"],
        [join(outside, "secret.txt"), beyond("secret.txt")],
        [join(outside, "a/b/c.txt"), beyond("a/b/c.txt")],
      ]
      for (const [path, expected] of cases) {
        const found = yield* resolve({ path }).pipe(Effect.catch(({ reason }) => Effect.succeed(reason)))
        assert.deepEqual(found as unknown, expected, path)
      }
    }),
  ),
)

import { tmpdir } from "node:os"
import { it } from "@effect/vitest"
import { Effect, Layer, Logger } from "effect"
import { TestClock } from "effect/testing"
import { expect } from "vitest"
import { buildLocationServiceMap, LocationServiceMap } from "./location.ts"
import { makeGlobalNode } from "./runtime/node.ts"
import { Location } from "./runtime/project/instance.ts"
import type { LocationRef } from "./runtime/project/instance.ts"
import { ProjectV2, projectV2Node } from "./runtime/project/project-identity.ts"

it.effect("a location that could not be built is built again", () => {
  let tries = 0
  const project = makeGlobalNode({
    service: ProjectV2,
    implementation: Layer.succeed(ProjectV2, {
      resolve: () =>
        Effect.suspend(() => (tries++ ? Effect.succeed({ id: "p", directory: "/" }) : Effect.die(new Error("Away")))),
    } as unknown as ProjectV2["Service"]),
  })
  return Effect.gen(function* () {
    const { get } = yield* LocationServiceMap
    const read = Effect.provide(Location, get({ directory: tmpdir() }))
    expect((yield* Effect.exit(read))._tag).toBe("Failure")
    yield* Effect.yieldNow
    expect((yield* read).project.id).toBe("p")
  }).pipe(Effect.provide(Layer.provideMerge(buildLocationServiceMap([[projectV2Node, project]]), Logger.layer([]))))
})

it.effect("a location's services are made once, and anew after an hour without use", () => {
  const resolved: string[] = []
  const project = makeGlobalNode({
    service: ProjectV2,
    implementation: Layer.succeed(ProjectV2, {
      resolve: (directory: string) =>
        Effect.sync(() => {
          resolved.push(directory)
          return { id: "p", directory: "/" }
        }),
    } as unknown as ProjectV2["Service"]),
  })
  const map = buildLocationServiceMap([[projectV2Node, project]])
  return Effect.gen(function* () {
    const { get } = yield* LocationServiceMap
    const read = (location: LocationRef) => Effect.provide(Location, get(location))
    const directory = tmpdir()
    expect(yield* read({ directory })).toEqual({ directory, project: { id: "p", directory: "/" } })
    yield* read({ directory })
    yield* TestClock.adjust("59 minutes")
    yield* read({ directory })
    yield* read({ directory: "/" })
    expect(resolved).toEqual([directory, "/"])
    yield* TestClock.adjust("61 minutes")
    yield* read({ directory })
    expect(resolved).toEqual([directory, "/", directory])
  }).pipe(Effect.provide(Layer.provideMerge(map, Logger.layer([]))))
})

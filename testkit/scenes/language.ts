// npm run -s drive -- testkit/scenes/language.ts PROVIDER/MODEL --dir DIRECTORY: streams one answer of the model itself.
import { Effect, Stream } from "effect"
import { failureOf } from "../../server/llm/failure.ts"
import { Provider, parseModel } from "../../server/llm/provider.ts"

export default (name: string, text = "Hello") =>
  Stream.unwrap(
    Effect.gen(function* () {
      const provider = yield* Provider
      const { providerID, modelID } = parseModel(name)
      const language = yield* Effect.flatMap(provider.getModel(providerID, modelID), provider.getLanguage)
      const prompt = [{ role: "user" as const, content: [{ type: "text" as const, text }] }]
      const { stream } = yield* Effect.promise(async () => language.doStream({ prompt }))
      return Stream.fromReadableStream({ evaluate: () => stream, onError: (error) => error })
    }),
  ).pipe(
    Stream.mapEffect((part) => (part.type === "error" ? Effect.fail(part.error) : Effect.succeed(part))),
    Stream.mapError(failureOf),
    Stream.filter(({ type }) => type === "text-delta" || type === "finish"),
  )

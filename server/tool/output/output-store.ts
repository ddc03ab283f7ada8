// What the model sees of a result of the second generation. The whole of a large one goes to a file.
import { writeFile } from "node:fs/promises"
import { Context, Effect, Layer, Schema } from "effect"
import type { ToolContent, ToolOutput } from "../../llm/tool.ts"
import { ConfigV2, configV2Node } from "../../runtime/config/config-v2.ts"
import { errorMessage } from "../../runtime/error.ts"
import { makeLocationNode } from "../../runtime/node.ts"
import { settings } from "../settings.ts"
import { keepLines } from "./lines.ts"
import type { Limits } from "./lines.ts"
import { newOutputPath } from "./output-directory.ts"

export class StorageError extends Schema.TaggedError<StorageError>()("ToolOutputStore.StorageError", {
  operation: Schema.Literals(["encode", "write"]),
  cause: Schema.Defect(),
}) {
  override get message() {
    const detail = this.cause instanceof Error ? this.cause.message : errorMessage(this.cause)
    return `Failed to ${this.operation} tool output${detail && `: ${detail}`}`
  }
}

interface Bounded {
  readonly output: ToolOutput
  /** Files that hold the whole of what was cut. */
  readonly outputPaths: ReadonlyArray<string>
}

export class ToolOutputStore extends Context.Service<
  ToolOutputStore,
  {
    readonly limits: () => Effect.Effect<Limits>
    readonly bound: (request: {
      readonly sessionID: string
      readonly toolCallID: string
      readonly output: ToolOutput
    }) => Effect.Effect<Bounded, StorageError>
  }
>()("@kestrune/v2/ToolOutputStore") {}

const layer = Layer.effect(
  ToolOutputStore,
  Effect.gen(function* () {
    const config = yield* ConfigV2
    const limits = Effect.fn("ToolOutputStore.limits")(function* () {
      const entries = yield* Effect.orElseSucceed(config.entries(), () => [])
      const set = entries.flatMap((entry) => (entry.type === "document" ? [entry.info.tool_output ?? {}] : []))
      const { max_lines, max_bytes } = Object.assign({}, ...set) as { max_lines?: number; max_bytes?: number }
      return { maxLines: max_lines ?? settings.MAX_LINES, maxBytes: max_bytes ?? settings.MAX_BYTES_V2 }
    })

    return ToolOutputStore.of({
      limits,
      bound: Effect.fn("ToolOutputStore.bound")(function* ({ output }) {
        const { maxLines, maxBytes } = yield* limits()
        const text = output.content.length
          ? output.content.map((part) => (part.type === "text" ? part.text : "")).join("")
          : yield* Effect.try({
              try: () => JSON.stringify(output.structured, null, 2) ?? String(output.structured),
              catch: (cause) => new StorageError({ operation: "encode", cause }),
            })
        const lines = text.split("\n")
        if (lines.length <= maxLines && Buffer.byteLength(text) <= maxBytes) return { output, outputPaths: [] }

        const path = yield* Effect.tryPromise({
          try: async () => {
            const path = newOutputPath()
            await writeFile(path, text, { flag: "wx", mode: 0o600 })
            return path
          },
          catch: (cause) => new StorageError({ operation: "write", cause }),
        })
        const notice = `... output truncated; full content saved to ${path} ...`
        // the notice and the blank line before it count as well
        const room = { maxLines: maxLines - 2, maxBytes: maxBytes - Buffer.byteLength(notice) - 2 }
        const kept = keepLines(lines, room, "head").text
        const preview: ToolContent = { type: "text", text: kept ? `${kept}\n\n${notice}` : notice }
        const files = output.content.filter(({ type }) => type === "file")
        return { output: { ...output, content: [preview, ...files] }, outputPaths: [path] }
      }),
    })
  }),
)

export const toolOutputStoreNode = makeLocationNode({
  service: ToolOutputStore,
  implementation: layer,
  dependencies: [configV2Node],
})

// The tool "webfetch": one page of the public web.
import { Effect } from "effect"
import { define } from "../tool.ts"
import type { ToolContext } from "../tool.ts"
import { fetchDescription, fetchPage, FetchParameters } from "./fetch-page.ts"

export const webFetchTool = define(
  "webfetch",
  Effect.succeed({
    description: fetchDescription,
    parameters: FetchParameters,
    execute: Effect.fnUntraced(function* (args: typeof FetchParameters.Type, context: ToolContext) {
      const { contentType, output } = yield* fetchPage(args, context)
      return { title: contentType ? `${args.url} (${contentType})` : args.url, metadata: {}, output }
    }),
  }),
)

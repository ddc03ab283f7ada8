// Whether a service takes a key: it is asked for its models, where and as a prompt would ask it for an answer.
import type { LanguageModelV4 } from "@ai-sdk/provider"
import { patientFetch } from "../../runtime/system/timeout-fetch.ts"
import { llmSettings } from "../settings.ts"

const ofPrompts = /\/(?:chat\/completions|messages|responses)$/

/** What a prompt would send. It doesn't leave. `make` gives the model that sends by this. */
const requestOf = async (make: (fetch: typeof globalThis.fetch) => Promise<LanguageModelV4>) => {
  let request: Request | undefined
  const model = await make(async (input, init) => {
    request = new Request(input, init)
    throw new Error("It was only to be seen")
  })
  await model
    .doStream({ prompt: [{ role: "user", content: [{ type: "text", text: "Hello" }] }] })
    .then(undefined, () => {})
  return request
}

/** Only where the service says so itself: a limited key may not list models, and some services have no list. */
export const isKeyRefused = async (key: string, make: Parameters<typeof requestOf>[0]): Promise<boolean> => {
  const request = await requestOf(make)
  const headers = new Headers(request?.headers)
  // the configuration may hold another key, which counts
  if (!request || !ofPrompts.test(request.url) || ![...headers.values()].some((value) => value.includes(key)))
    return false
  headers.delete("content-type")
  const response = await patientFetch(request.url.replace(ofPrompts, "/models"), {
    headers,
    redirect: "manual", // the key is for nobody else
    signal: AbortSignal.timeout(llmSettings.keyCheckTime),
  })
  await response.body?.cancel()
  return response.status === 401
}

import { Schema } from "effect"
import { expect, test } from "vitest"
import { emptyModel, emptyProvider, ModelV2Info } from "../../contract/model-v2.ts"
import { ModelID, ProviderID } from "../../contract/model.ts"
import { LLMMessage, LLMResponse, visibleOutputTokens } from "./request.ts"

test("messages hold only what belongs to their role", () => {
  const valid = Schema.is(LLMMessage)
  const call = { type: "tool-call", id: "1", name: "a", input: {} }
  expect([valid({ role: "assistant", content: [call] }), valid({ role: "user", content: [call] })]).toEqual([
    true,
    false,
  ])
})

test("an answer is read from its events", () => {
  const events = [
    { type: "text-delta" as const, id: "1", text: "a" },
    { type: "text-delta" as const, id: "1", text: "b" },
  ]
  const response = new LLMResponse({
    message: { role: "assistant", content: "ab" },
    events,
    usage: undefined,
    finishReason: "stop",
  })
  expect([response.text, response.reasoning, response.toolCalls]).toEqual(["ab", "", []])
  expect([visibleOutputTokens({ outputTokens: 10, reasoningTokens: 25 }), visibleOutputTokens({})]).toEqual([0, 0])
})

test("the second generation's records begin empty and valid", () => {
  const model = emptyModel(ProviderID.openai, ModelID.make("m"))
  const valid = Schema.is(ModelV2Info)
  expect([valid(model), valid({ ...model, status: "gone" })]).toEqual([true, false])
  expect(emptyProvider(ProviderID.openai)).toMatchObject({ name: "openai", api: { type: "native", settings: {} } })
})

// Turns what an adapter streams into our own events.
import type { LanguageModelUsage, TextStreamPart, ToolSet } from "ai"
import { isRecord } from "../../contract/record.ts"
import { explained } from "../runtime/system/disk-trouble.ts"
import { ResponseStreamError } from "../runtime/system/timeout-fetch.ts"
import { LLMEvent } from "./event.ts"
import type { FinishReason, Usage } from "./event.ts"
import { UntakenCallError } from "./tool.ts"

interface BridgeState {
  /** Number of the current step. */
  step: number
  readonly toolNames: Map<string, string>
  /** What Copilot says that the answer has cost so far. */
  copilotTotalNanoAiu?: number | undefined
  /** The field in which the service sends thoughts, where it isn't the adapter's own. */
  thoughtsAs?: "reasoning" | undefined
  /** How the model has ended an answer that lacks the required call. The library calls that an error. */
  reasonWithoutCall?: FinishReason | undefined
}
export const bridgeState = (): BridgeState => ({ step: 0, toolNames: new Map(), reasonWithoutCall: undefined })

type Part = TextStreamPart<ToolSet>

const reason = (given: Extract<Part, { type: "finish" }>["finishReason"]): FinishReason =>
  given === "interrupted" ? "other" : given

/** Throws what the provider or the connection failed with. */
export const toLLMEvents = (state: BridgeState, part: Part): ReadonlyArray<LLMEvent> => {
  const name = (id: string) => state.toolNames.get(id) ?? "unknown"
  const metadata =
    "providerMetadata" in part && part.providerMetadata ? { providerMetadata: part.providerMetadata } : {}
  switch (part.type) {
    case "start-step":
      return [LLMEvent.stepStart({ index: state.step })]
    case "finish-step": {
      if (part.rawFinishReason === "network_error")
        throw new ResponseStreamError("Provider finish_reason: network_error")
      // a provider gives a reason when its answer is complete
      if (part.finishReason === "interrupted" || (part.finishReason === "other" && part.rawFinishReason === undefined))
        throw new ResponseStreamError("The answer broke off before its end")
      const totalNanoAiu = state.copilotTotalNanoAiu
      state.copilotTotalNanoAiu = undefined
      const copilot = totalNanoAiu !== undefined && { copilot: { ...part.providerMetadata?.copilot, totalNanoAiu } }
      return [
        LLMEvent.stepFinish({
          index: state.step++,
          reason: state.reasonWithoutCall ?? reason(part.finishReason),
          usage: usage(part.usage),
          ...metadata,
          ...(copilot && { providerMetadata: { ...part.providerMetadata, ...copilot } }),
        }),
      ]
    }
    case "finish": {
      const event = LLMEvent.finish({
        reason: state.reasonWithoutCall ?? reason(part.finishReason),
        usage: usage(part.totalUsage),
        ...metadata,
      })
      Object.assign(state, bridgeState())
      return [event]
    }
    case "text-start":
      return [LLMEvent.textStart({ id: part.id, ...metadata })]
    case "text-delta":
      return [LLMEvent.textDelta({ id: part.id, text: part.text, ...metadata })]
    case "text-end":
      return [LLMEvent.textEnd({ id: part.id, ...metadata })]
    case "reasoning-start": {
      const { thoughtsAs } = state
      const own = thoughtsAs && { providerMetadata: { ...part.providerMetadata, openaiCompatible: { thoughtsAs } } }
      return [LLMEvent.reasoningStart({ id: part.id, ...metadata, ...own })]
    }
    case "reasoning-delta":
      return [LLMEvent.reasoningDelta({ id: part.id, text: part.text, ...metadata })]
    case "reasoning-end":
      return [LLMEvent.reasoningEnd({ id: part.id, ...metadata })]
    case "tool-input-start":
      state.toolNames.set(part.id, part.toolName)
      return [LLMEvent.toolInputStart({ id: part.id, name: part.toolName, ...metadata })]
    case "tool-input-delta":
      return [LLMEvent.toolInputDelta({ id: part.id, name: name(part.id), text: part.delta ?? "" })]
    case "tool-input-end":
      return [LLMEvent.toolInputEnd({ id: part.id, name: name(part.id), ...metadata })]
    case "tool-call": {
      state.toolNames.set(part.toolCallId, part.toolName)
      const { toolCallId: id, toolName, input, providerExecuted } = part
      return [
        LLMEvent.toolCall({ id, name: toolName, input, ...(providerExecuted && { providerExecuted }), ...metadata }),
      ]
    }
    case "tool-result": {
      const { toolCallId: id, output: result, providerExecuted } = part
      const event = { id, name: name(id), result, ...(providerExecuted && { providerExecuted }), ...metadata }
      state.toolNames.delete(id)
      return [LLMEvent.toolResult(event)]
    }
    case "tool-error": {
      const { toolCallId: id, error } = part
      const known = state.toolNames.get(id) ?? part.toolName ?? "unknown"
      state.toolNames.delete(id)
      const untaken = untakenCall(error)
      const told = untaken ? { message: untaken.message, error: untaken } : { message: explained(error), error }
      return [LLMEvent.toolError({ id, name: known, ...told, ...metadata })]
    }
    case "error": {
      const { toolChoice, finishReason } = (part.error ?? {}) as Readonly<Record<string, unknown>>
      if (!isRecord(toolChoice) || toolChoice.type !== "required") throw part.error
      // who has required the call decides what follows
      state.reasonWithoutCall = finishReason as FinishReason
      return []
    }
    case "raw": {
      const { copilot_usage: copilot, choices } = isRecord(part.rawValue) ? part.rawValue : {}
      const delta: unknown = Array.isArray(choices) ? choices[0]?.delta : undefined
      if (isRecord(delta) && delta.reasoning && !delta.reasoning_content) state.thoughtsAs = "reasoning"
      if (isRecord(copilot) && typeof copilot.total_nano_aiu === "number")
        state.copilotTotalNanoAiu = copilot.total_nano_aiu
      return []
    }
    default:
      return []
  }
}

/** What the library says of it has a name and a sentence of its own. */
const untakenCall = (error: unknown): UntakenCallError | undefined => {
  const [, name, offered] =
    /^AI_NoSuchToolError: .*? tool '(.*?)'\.(?: Available tools: (.*)\.)?/.exec(explained(error)) ?? []
  return name === undefined ? undefined : new UntakenCallError(name, offered)
}

/** Nothing when the provider counts nothing. */
export const usage = (given: LanguageModelUsage | undefined): Usage | undefined => {
  // adapters of an older generation have some of it at the top
  const older = given as { reasoningTokens?: number; cachedInputTokens?: number } | undefined
  const told = given?.raw?.total_tokens
  const fields = {
    inputTokens: given?.inputTokens,
    outputTokens: given?.outputTokens,
    // the library only adds input and output: the provider's own total tells whether the thinking is in the output
    totalTokens: typeof told === "number" ? told : given?.totalTokens,
    reasoningTokens: given?.outputTokenDetails?.reasoningTokens ?? older?.reasoningTokens,
    cacheReadInputTokens: given?.inputTokenDetails?.cacheReadTokens ?? older?.cachedInputTokens,
    cacheWriteInputTokens: given?.inputTokenDetails?.cacheWriteTokens,
  }
  const known = Object.entries(fields).filter(([, value]) => value !== undefined)
  return known.length ? Object.fromEntries(known) : undefined
}

// One run of a session: asks the model, round by round, until the newest message of the user has its answer.
import { Cause, Context, Effect, Exit, Fiber, Layer, Stream } from "effect"
import type { Agent as AgentInfo } from "../../../contract/agent.ts"
import { MessageID } from "../../../contract/identifier.ts"
import type { SessionID } from "../../../contract/identifier.ts"
import { noTokens } from "../../../contract/message.ts"
import type { AssistantMessage, MessageError, UserMessage, WithParts } from "../../../contract/message.ts"
import type { ProviderModel } from "../../../contract/model.ts"
import { SessionError } from "../../../contract/session.ts"
import { LLM, llmNode } from "../../llm/llm.ts"
import { lastRoundReminder } from "../../llm/prompts/reminders.ts"
import { Provider, providerNode } from "../../llm/provider/provider.ts"
import { toModelMessages } from "../../llm/to-model-messages.ts"
import { errorMessage } from "../../runtime/error.ts"
import { EventV2Bridge, eventBridgeNode } from "../../runtime/store/event-bridge.ts"
import { requireInstance } from "../../runtime/project/instance.ts"
import { makeInstanceState } from "../../runtime/project/instance-state.ts"
import { makeGlobalNode } from "../../runtime/node.ts"
import { Agent, agentNode, requireAgent } from "../agent/agent.ts"
import { closeAnswer } from "../close.ts"
import { environmentText } from "../agent/environment.ts"
import { fromError } from "../error.ts"
import { isAssistant, latest } from "../history.ts"
import { Instruction, instructionNode } from "../agent/instruction.ts"
import { makeProcessor } from "./processor.ts"
import { SessionReminders, sessionRemindersNode } from "../agent/reminders.ts"
import { Session, sessionNode } from "../session.ts"
import { settings } from "../settings.ts"
import { SessionStatus, sessionStatusNode } from "../status.ts"
import { generateTitle } from "./title.ts"
import { turnToolsNode } from "../../tool/turn-tools.ts"
import { TurnTools } from "../turn.ts"
import type { Turn } from "../turn.ts"

export class SessionLoop extends Context.Service<
  SessionLoop,
  {
    /** Answers with the last message of the model. */
    readonly run: (sessionID: SessionID) => Effect.Effect<WithParts>
  }
>()("@kestrune/SessionLoop") {}

export const isAnswer = ({ finish, error }: AssistantMessage) =>
  error !== undefined || (finish !== undefined && finish !== "tool-calls")

const layer = Layer.effect(
  SessionLoop,
  Effect.gen(function* () {
    const sessions = yield* Session
    const statuses = yield* SessionStatus
    const agents = yield* Agent
    const providers = yield* Provider
    const llm = yield* LLM
    const instructions = yield* Instruction
    const reminders = yield* SessionReminders
    const tools = yield* TurnTools
    const events = yield* EventV2Bridge
    const background = yield* makeInstanceState(() => Effect.scope)

    /** Ends answers that nobody works on any more. True when there were any. */
    const closeLeftovers = Effect.fnUntraced(function* (messages: ReadonlyArray<WithParts>) {
      const left = messages.filter(isAssistant).filter(({ info }) => info.time.completed === undefined)
      for (const message of left) {
        const { info, parts } = closeAnswer(message)
        yield* Effect.forEach(
          parts.filter((part) => !message.parts.includes(part)),
          sessions.updatePart,
        )
        yield* sessions.updateMessage(info)
      }
      return left.length > 0
    })

    const newAnswer = Effect.fnUntraced(function* (
      { id: parentID, sessionID, agent, model }: UserMessage,
      created: number,
    ) {
      const { directory, worktree } = yield* requireInstance
      return yield* sessions.updateMessage<AssistantMessage>({
        id: MessageID.ascending(),
        sessionID,
        role: "assistant",
        parentID,
        mode: agent,
        agent,
        ...(model.variant !== undefined && { variant: model.variant }),
        path: { cwd: directory, root: worktree },
        cost: 0,
        tokens: noTokens,
        modelID: model.modelID,
        providerID: model.providerID,
        time: { created },
      })
    })

    const title = (input: Parameters<typeof generateTitle>[1]) =>
      Effect.catchCause(generateTitle({ sessions, agents, providers, llm }, input), (cause) =>
        Cause.hasInterruptsOnly(cause) ? Effect.void : Effect.logWarning("failed to generate title", cause),
      )

    const round = Effect.fnUntraced(function* (input: {
      readonly history: ReadonlyArray<WithParts>
      readonly user: WithParts<UserMessage>
      readonly agent: AgentInfo
      readonly model: ProviderModel
      readonly message: AssistantMessage
      readonly system: ReadonlyArray<string>
      readonly isLast: boolean
      /** What can wait until the request is ready to leave. */
      readonly afterwards: Effect.Effect<void>
    }) {
      const { user, agent, model, message, system, isLast } = input
      const session = yield* Effect.orDie(sessions.get(message.sessionID))
      const processor = makeProcessor({ sessions, statuses, model, message })
      // once, however often the request is sent: some reminders are stored
      const reminded = yield* Effect.cached(reminders.apply({ messages: input.history, agent, session }))
      const request = Effect.gen(function* () {
        const messages = yield* reminded
        const { report, complete } = processor
        const turn: Turn = {
          ...{ session, user, agent, model, messages, report, complete, extra: {} },
          assistantMessageID: message.id,
        }
        const conversation = toModelMessages(messages, model)
        const available = yield* tools.forTurn(turn)
        yield* input.afterwards
        return llm.stream({
          ...{ sessionID: session.id, parentSessionID: session.parentID, model, agent, user: user.info, system },
          messages: isLast ? [...conversation, { role: "user", content: lastRoundReminder }] : conversation,
          // forbidden, but still there: providers want to know the tools that a conversation speaks of
          tools: available,
          ...(isLast && { toolChoice: "none" }),
        })
      })
      const answer = yield* processor.answer(Stream.unwrap(request))
      return isLast && !isAnswer(answer) ? yield* sessions.updateMessage({ ...answer, finish: "stop" }) : answer
    })

    const run = Effect.fn("SessionLoop.run")(function* (sessionID: SessionID) {
      let system: ReadonlyArray<string> | undefined
      let titling: Fiber.Fiber<void> | undefined
      let current: MessageID | undefined
      const rounds = Effect.gen(function* () {
        for (;;) {
          yield* statuses.set(sessionID, { type: "busy" })
          // taken first: a prompt that comes while the history is read stands after the answer, and gets its own
          const created = yield* sessions.nextTime(sessionID)
          let history = yield* sessions.history(sessionID)
          // on the first round: a process may have died
          if (!system && (yield* closeLeftovers(history))) history = yield* sessions.history(sessionID)
          const { user } = latest(history)
          if (!user) return yield* Effect.die(new Error(`Session ${sessionID} has no message to answer`))
          const answers = history.filter(isAssistant).filter(({ info }) => info.parentID === user.info.id)
          const answer = answers.findLast(({ info }) => isAnswer(info))
          if (answer) return answer
          if (user.info.time.created > created) continue

          const message = yield* newAnswer(user.info, created)
          current = message.id
          const { providerID, modelID } = user.info.model
          const found = yield* Effect.exit(
            Effect.all([requireAgent(agents, user.info.agent), providers.getModel(providerID, modelID)]),
          )
          if (Exit.isFailure(found)) {
            if (Cause.hasInterruptsOnly(found.cause)) return yield* Effect.interrupt
            const error = fromError(Cause.squash(found.cause), { providerID })
            yield* sessions.updateMessage({ ...message, error, time: { ...message.time, completed: Date.now() } })
            yield* events.publish(SessionError, { sessionID, error })
            continue
          }
          const [agent, model] = found.value
          system ??= [environmentText(yield* requireInstance), ...(yield* instructions.system())]
          const afterwards = Effect.gen(function* () {
            if (titling) return
            const session = yield* Effect.orDie(sessions.get(sessionID))
            titling = yield* Effect.forkIn(title({ session, history, providerID, modelID }), yield* background.get)
          })
          const isLast = agent.steps !== undefined && answers.length + 1 >= agent.steps
          const end = yield* round({ history, user, agent, model, message, system, isLast, afterwards })
          if (end.error) yield* events.publish(SessionError, { sessionID, error: end.error })
          // mostly nothing was asked meanwhile, and the conversation needn't be read again
          if (!isAnswer(end)) continue
          const newest = yield* sessions.findInfo(sessionID, ({ role }) => role === "user")
          const whole = newest?.id === user.info.id && (yield* sessions.message({ sessionID, messageID: end.id }))
          if (whole) return whole
        }
      })
      const failed = Effect.fnUntraced(function* (cause: Cause.Cause<never>) {
        if (titling) yield* Fiber.interrupt(titling)
        if (!Cause.hasInterruptsOnly(cause)) {
          const error: MessageError = { name: "UnknownError", data: { message: errorMessage(Cause.squash(cause)) } }
          yield* events.publish(SessionError, { sessionID, error })
        }
        // only its own: after a cancel the next run may have begun
        if (current)
          yield* closeLeftovers((yield* sessions.history(sessionID)).filter(({ info }) => info.id === current))
      })
      return yield* rounds.pipe(
        // a title that takes longer comes when it comes
        Effect.tap(() => (titling ? Effect.timeoutOption(Fiber.await(titling), settings.titleWait) : Effect.void)),
        Effect.onExit((exit) => (Exit.isFailure(exit) ? failed(exit.cause) : Effect.void)),
      )
    })

    return SessionLoop.of({ run })
  }),
)

export const sessionLoopNode = makeGlobalNode({
  service: SessionLoop,
  implementation: layer,
  dependencies: [
    sessionNode,
    sessionStatusNode,
    agentNode,
    providerNode,
    llmNode,
    instructionNode,
    sessionRemindersNode,
    turnToolsNode,
    eventBridgeNode,
  ],
})

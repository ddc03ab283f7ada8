// What happens when the user presses send.
import { makeEventListener } from "@solid-primitives/event-listener"
import { useParams } from "@solidjs/router"
import { createComputed, createSignal, on, onCleanup, useContext } from "solid-js"
import { corvaneBranchIntent } from "../../../contract/branch-intent.ts"
import { base64Encode } from "../../../contract/encode.ts"
import type { MessageID } from "../../../contract/identifier.ts"
import { Identifier } from "../../../contract/new-identifier.ts"
import type { Session } from "../../../contract/session.ts"
import { parseStrategyRequest } from "../../../contract/strategy.ts"
import type { DirectorySDK } from "../../client/server-sdk.ts"
import { messageIDOf } from "../../client/until-stored.ts"
import { useLanguage, type TextKey } from "../../i18n/language.tsx"
import { CorvaneProjectPeers, useCorvaneNavigation } from "../../navigation/navigation-context.ts"
import { useLocal, type Local } from "../../state/local.ts"
import type { StudioChoice } from "../../state/model-choice.ts"
import type { PromptScope, PromptSession } from "../../state/prompt-session.ts"
import {
  clonePrompt,
  isImagePart,
  promptContent,
  promptLength,
  type Prompt,
  type PromptMode,
  type PromptStateValue,
  type SkillSelection,
} from "../../state/prompt-state.ts"
import { typedUntil } from "../../state/type-ahead.ts"
import { useSDK, useServerSDK, useServerSync, useSync } from "../../sync/contexts.ts"
import { loadCommands } from "../../sync/queries.ts"
import { showToast } from "../../ui/overlays/toast.tsx"
import { isFocusTaken } from "../../ui/taken-focus.ts"
import { useMissingModel } from "../missing-model.ts"
import { settings } from "../settings.ts"
import { strategyName } from "../strategies/catalogue.ts"
import { messageLookup, sendFollowupDraft, unlessArrived, type DraftDelivery, type PromptDraft } from "./draft.ts"
import { failureText } from "./failure.ts"
import { forHistory, leaving, writtenIn, type Circumstances, type Leaving, type Written } from "./leaving.ts"
import { useSessionStart, type NewSessionOptions } from "./new-session.ts"
import { createPromptSubmissionState, type PromptSubmission } from "./submission.ts"
import { until } from "./until.ts"
import { corvaneWorkflow, slashed, type Workflow } from "./workflows.ts"

type WrittenPrompt = PromptStateValue & Partial<Pick<PromptSession, "ready">>

interface PromptSubmitOptions extends NewSessionOptions {
  readonly prompt: { capture(scope?: PromptScope): WrittenPrompt }
  readonly info: () => Session | undefined
  readonly working: () => boolean
  readonly strategy?: () => unknown
  /** False keeps the strategy from running; it has said why. */
  readonly beforeStrategy?: () => boolean
  readonly studio?: () => StudioChoice
  readonly model?: Pick<Local["model"], "current" | "away"> & { variant: Pick<Local["model"]["variant"], "current"> }
  readonly addToHistory: (prompt: Prompt, mode: PromptMode) => void
  /** What couldn't be sent stands in the shown field again. */
  readonly onReturned: () => void
  readonly shouldQueue?: (() => boolean) | undefined
  readonly onQueue?: ((draft: PromptDraft) => void) | undefined
  readonly onSubmit?: (() => void) | undefined
  /** Takes the notes on files, which leave with the prompt. Gives the function that puts them back. */
  readonly takeComments: () => () => void
  readonly onAbort?: (() => void) | undefined
}

/** What has left the composer beside the text. */
interface SentAlong {
  readonly mode: PromptMode
  readonly skill: SkillSelection | undefined
  readonly context: PromptDraft["context"]
  readonly returnComments: (() => void) | undefined
}

type Choice = Pick<PromptDraft, "agent" | "model" | "variant">

/** When a composer of this window was last emptied: by sending, or by a command that it has run. */
let emptiedAt = -Infinity

export const createPromptSubmit = (options: PromptSubmitOptions) => {
  const params = useParams<{ id?: string }>()
  const sdk = useSDK()
  const sync = useSync()
  const serverSync = useServerSync()
  const local = useLocal()
  const serverSDK = useServerSDK()
  const navigation = useCorvaneNavigation()
  const projectPeers = useContext(CorvaneProjectPeers)
  const startSession = useSessionStart(options)
  const { t } = useLanguage()
  /** Until its folder has loaded, a prompt can be called back. */
  const [stage, setStage] = createSignal<"loading" | "starting">()
  const isLoading = () => stage() === "loading"
  const [isGone, setGone] = createSignal(false)
  onCleanup(() => setGone(true))
  const isBlank = () => options.prompt.capture().isBlank()
  createComputed(on(isBlank, (isBlank) => isBlank && (emptiedAt = performance.now()), { defer: true }))
  const selection = () => options.model ?? local.model
  const missingModel = useMissingModel(selection)

  const abort = () => {
    if (isLoading()) setStage(undefined)
    else options.onAbort?.()
  }

  // while a prompt waits for its folder the field takes no keys; the terminal keeps its Escape
  makeEventListener(document, "keydown", (event) => {
    if (event.key !== "Escape" || !isLoading() || isFocusTaken()) return
    event.preventDefault()
    abort()
  })

  const handleSubmit = async (event?: Pick<Event, "preventDefault">) => {
    event?.preventDefault()
    if (stage()) return
    const target = options.prompt.capture()
    const mode = target.mode.current()
    const strategy = mode === "normal" ? parseStrategyRequest(options.strategy?.()) : undefined
    if (target.isBlank()) {
      // the second half of a double press would stop what the first has sent, or the turn that it waits for
      const isRepeated = performance.now() - emptiedAt < settings.DOUBLE_CLICK_MS
      if (options.working()) return isRepeated ? undefined : abort()
      if (!strategy) return
    }
    if (strategy && options.beforeStrategy?.() === false) return

    const submitting = submitWhenLoaded(target, mode, strategy)
    // who writes on meanwhile writes the next message
    const typed = await typedUntil(submitting)
    const next = (await submitting) ?? target
    if (typed) next.appendTyped(typed, "\n")
  }

  /** Gives the prompt of the session that it has made. */
  const submitWhenLoaded = async (target: PromptStateValue, mode: PromptMode, strategy: PromptDraft["strategy"]) => {
    const prompt = clonePrompt(target.current())
    const text = promptContent(prompt)
    // who writes faster than the folder loads needn't send twice
    const canAnswer = () => sync().status === "complete" || Boolean(local.agent.current() && selection().current())
    const areCommandsRead = mode === "normal" && slashed(text) ? readCommands(text) : () => true
    const isLoaded = () => canAnswer() && areCommandsRead()
    /** The composer shows another prompt by now, or nothing. */
    const hasLeft = () => isGone() || options.prompt.capture() !== target
    const isOver = () => isLoaded() || hasLeft() || !isLoading()
    const hasTold = () => canAnswer() || sync().data.agent_error !== undefined || hasLeft() || !isLoading()
    try {
      if (!isLoaded()) {
        setStage("loading")
        await until(hasTold, settings.FOLDER_PATIENCE_MS)
        await until(isOver, settings.PROMPT_PATIENCE_MS)
        if (!isLoading()) return undefined
        if (hasLeft()) return tell("prompt.toast.promptSendFailed.title", t("prompt.toast.promptSendFailed.left"))
        // another window has sent it, or goes on with it: what stands there now isn't what was to be sent
        const isOther = promptContent(target.current()) !== text || target.mode.current() !== mode
        if (isOther || (target.isBlank() && !strategy)) return options.addToHistory(prompt, mode)
      }
      return await submit(target, mode, strategy)
    } finally {
      setStage(undefined)
    }
  }

  /** The file of a command that isn't known may have been written since: its words would leave as mere text. */
  const readCommands = (text: string) => {
    const { data, set } = sync()
    const isKnown = () => data.command.some(({ name }) => name === slashed(text)?.word) || corvaneWorkflow(text, t)
    if (!data.command_ready || isKnown()) return () => data.command_ready
    const [isRead, setRead] = createSignal(false)
    loadCommands(sdk().directory, sdk())
      .then((command) => set({ command }))
      .catch(() => {})
      .finally(() => setRead(true))
    return isRead
  }

  /** Gives the prompt state of the session that it has begun. */
  const submit = async (target: PromptStateValue, mode: PromptMode, strategy: PromptDraft["strategy"]) => {
    // 1. What is written
    const written = writtenIn(target, mode, {
      strategy,
      strategyName: strategy && strategyName(strategy.ids, t),
      studio: studioOf(options.studio?.()),
    })
    const submission = createPromptSubmissionState({ target, prompt: written.prompt, context: written.context })

    // 2. Which agent and model get it
    const commands = sync().data.command
    const workflow = workflowOf(written, commands)
    const choice = choose()
    const answering = choice && withAgentOf(workflow, choice)
    if (!answering) return undefined
    options.addToHistory(forHistory(written), mode)

    // 3. In which session: a new one begins here
    const place = { sdk: sdk(), sync: sync(), serverSync: serverSync() }
    const isNew = !params.id && !options.info()
    setStage(isNew ? "starting" : undefined)
    const started = isNew ? await startSession(choice) : undefined
    if (isNew && !started) return undefined
    // a file that has come meanwhile goes along
    written.prompt.push(...clonePrompt(target.current()).slice(written.prompt.length).filter(isImagePart))
    const session = started?.session ?? options.info()
    if (!session) return tell("prompt.toast.promptSendFailed.title", t("prompt.toast.promptSendFailed.description"))
    // maybe archived in another window: its answer would be in no list
    if (session.time.archived) void navigation.sessions.session.actions(session, serverSDK().server).restore()
    const next = started && options.prompt.capture({ dir: base64Encode(session.directory), id: session.id })
    if (next) submission.retarget(next)

    // 4. It leaves the field, for the queue or for the server. `back` puts it there again
    const speaksToPeers = mode === "normal" && corvaneBranchIntent(promptContent(written.prompt))
    const { kind, draft } = leaving(written, {
      session,
      choice: answering,
      commands,
      instruction: workflow && t(workflow.prompt),
      projectPeers: speaksToPeers ? projectPeers?.(place.sdk.scope, session.id) : undefined,
    })
    const isQueued = !started && kind !== "shell" && options.shouldQueue?.() === true
    if (isQueued) options.onQueue?.(draft)
    else options.onSubmit?.()
    const back = empty(submission, written, isQueued)
    if (isQueued) return undefined

    const optimisticBusy = kind === "command" || !started || session.directory === place.sdk.directory
    deliver({ kind, draft }, { ...place, optimisticBusy }, back)
    await started?.show()
    await next?.ready?.promise
    return next
  }

  /** The page's own slash word, unless the server has a command of that name. */
  const workflowOf = ({ mode, prompt }: Written, commands: ReadonlyArray<{ readonly name: string }>) => {
    const text = promptContent(prompt)
    return mode === "normal" && !commands.some(({ name }) => name === slashed(text)?.word)
      ? corvaneWorkflow(text, t)
      : undefined
  }

  /** Gives the function that puts all of it back. */
  const empty = (submission: PromptSubmission, { mode, skill, context }: Written, isQueued: boolean) => {
    const taken = mode === "normal" ? context : []
    const returnComments = mode === "normal" && !isQueued ? options.takeComments() : undefined
    for (const { key } of taken) submission.target().context.remove(key)
    submission.clear({ isShellLine: mode === "shell" })
    return () => giveBack(submission, { mode, skill, context: taken, returnComments })
  }

  interface Way extends Pick<DraftDelivery, "sync" | "serverSync" | "optimisticBusy"> {
    readonly sdk: DirectorySDK
  }
  const deliver = ({ kind, draft }: Leaving, { sdk, ...way }: Way, back: () => void) => {
    const failed = (title: TextKey) => (error: unknown) => {
      tell(title, failureText(error, t))
      back()
    }
    const api = sdk.api.session
    const isStored = messageLookup(sdk)
    if (kind === "shell") {
      const { sessionID, agent, model, prompt } = draft
      const id = Identifier.ascending("event")
      const sending = api.shell({ sessionID, id, command: promptContent(prompt), agent, model })
      return void unlessArrived(sending, isStored, sessionID, messageIDOf(id) as MessageID).catch(
        failed("prompt.toast.shellSendFailed.title"),
      )
    }
    sendFollowupDraft({ ...way, api, isStored, draft }).catch(
      failed(kind === "command" ? "prompt.toast.commandSendFailed.title" : "prompt.toast.promptSendFailed.title"),
    )
  }

  /** What the user has chosen, also for the prompts after this one. */
  const choose = (): Choice | undefined => {
    const agent = local.agent.current()
    const away = local.agent.away()
    if (away !== undefined) {
      const { api, directory } = sdk()
      void api.config.get({ location: { directory } }).catch(() => {}) // it may be back: the server looks when it is asked
      const description = t("corvane.agents.away.description")
      return void showToast({ title: t("corvane.agents.away", { agent: away }), description })
    }
    const model = selection().current()
    const error = sync().data.agent_error
    if (!agent && error) return tell("prompt.toast.promptSendFailed.title", failureText(error, t))
    if (!model || !agent) return void showToast(missingModel()?.notice ?? t("prompt.toast.modelAgentRequired.title"))
    return {
      agent: agent.name,
      model: { providerID: model.provider.id, modelID: model.id },
      variant: selection().variant.current(),
    }
  }

  const withAgentOf = (workflow: Workflow | undefined, choice: Choice): Circumstances["choice"] | undefined => {
    if (workflow?.id !== "audit" || choice.agent === "plan") return choice
    if (local.agent.list().some(({ name }) => name === "plan"))
      return { ...choice, agent: "plan", isWorkflowAgent: true }
    return void showToast({ title: t("corvane.workflow.auditUnavailable") })
  }

  const giveBack = (submission: PromptSubmission, { mode, skill, context, returnComments }: SentAlong) => {
    const restored = submission.restore()
    if (!restored) return
    const { target, prompt } = restored
    target.set(prompt, promptLength(prompt))
    target.mode.set(mode)
    if (!target.skill.current()) target.skill.set(skill)
    for (const item of context) target.context.add(item)
    returnComments?.()
    if (submission.current(options.prompt.capture())) options.onReturned()
  }

  const tell = (title: TextKey, description: string) =>
    void showToast({ variant: "error", title: t(title), description })

  return {
    handleSubmit,
    abort,
    /** A submit waits for its folder, its worktree or its session: the input must stay as it is meanwhile. */
    creating: () => stage() !== undefined,
    /** It can be stopped then, by `abort`. */
    isLoading,
  }
}

const studioOf = (choice: StudioChoice | undefined): PromptDraft["studio"] =>
  choice && {
    active: choice.active,
    ...(choice.active && choice.model && { model: { ...choice.model } }),
  }

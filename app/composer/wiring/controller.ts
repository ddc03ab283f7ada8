// Makes the editor the composer of one page: its prompt, history, suggestions and choices, and the way out.
import { batch, createEffect, createMemo, on } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { createSessionTabs } from "../../session-layout/panel-tabs.ts"
import { useCommand } from "../../settings/command.tsx"
import { useComments } from "../../state/comments.ts"
import { useFile } from "../../state/file.ts"
import { useLayout } from "../../state/layout.ts"
import { useLocal } from "../../state/local.ts"
import { normalizeTab } from "../../state/paths.ts"
import {
  promptLength,
  type Prompt,
  type PromptMode,
  type PromptStateValue,
  type SkillSelection,
} from "../../state/prompt-state.ts"
import { usePrompt } from "../../state/prompt.ts"
import { useSync } from "../../sync/contexts.ts"
import type { ComposerControls } from "../controls.ts"
import { setCursorPosition } from "../editor/caret.ts"
import { createPromptInputV2Controller, type PromptSelectControl } from "../editor/controller.ts"
import { normalizePromptHistoryEntry, usePromptHistory, type PromptHistory } from "../history.ts"
import { choose } from "../send/sent-with.ts"
import type { PromptDraft } from "../send/draft.ts"
import { createPromptSubmit } from "../send/submit.ts"
import { useAttachments } from "./attachments.tsx"
import { historyComments, openComment, restoreHistoryComments, takeComments } from "./comments.ts"
import { corvaneAgentLabel, promptDesignPlaceholder, variantLabel } from "./labels.ts"
import { usePermissionMode } from "./permission-mode.ts"
import { useStrategy } from "./strategy.ts"
import { useSuggestionSources } from "./suggestions.ts"

/** A follow-up that was taken out of the queue to be changed. */
export type FollowupEdit = PromptDraft & { id: string }

/** Read as props are: each field where it is needed. */
export interface ComposerInput {
  controls: ComposerControls
  /** In place of the route's prompt, and of the stored history. */
  state?: PromptStateValue
  history?: PromptHistory
  /** "main", "create", or the directory of a worktree. */
  newSessionWorktree?: string | undefined
  onNewSessionWorktreeReset?: (() => void) | undefined
  shouldQueue?: (() => boolean) | undefined
  onQueue?: ((draft: PromptDraft) => void) | undefined
  onAbort?: (() => void) | undefined
  onSubmit?: (() => void) | undefined
  onSessionCreated?: ((id: string) => void) | undefined
  edit?: FollowupEdit | undefined
  onEditLoaded?: (() => void) | undefined
  ref?: ((element: HTMLElement) => void) | undefined
}

export const usePromptInputV2Controller = (input: ComposerInput) => {
  const prompts = usePrompt()
  const comments = useComments()
  const files = useFile()
  const layout = useLayout()
  const local = useLocal()
  const sync = useSync()
  const command = useCommand()
  const { t } = useLanguage()
  const history = input.history ?? usePromptHistory()
  let editor: HTMLElement | undefined

  const prompt = createMemo(() => input.state ?? prompts.capture())
  const sessionID = createMemo(() => input.controls.session.id)
  const selection = () => input.controls.model.selection
  const isNormal = () => prompt().mode.current() === "normal"
  const working = () => sync().data.session_working(sessionID() ?? "")
  const { activeFileTab } = createSessionTabs({
    tabs: () => input.controls.session.tabs,
    pathFromTab: files.pathFromTab,
    normalizeTab: (tab) => normalizeTab(files, tab),
  })
  const activeFilePath = () => {
    const active = activeFileTab()
    return active === undefined ? undefined : files.pathFromTab(active)
  }

  const permissions = usePermissionMode(sessionID)
  const { beforeStrategy, hasRun, ...strategies } = useStrategy({
    agent: () => input.controls.agents.current,
    sessionID,
    worktree: () => input.newSessionWorktree,
    prompt,
  })
  const { runPageCommand, ...sources } = useSuggestionSources(() => input.controls, activeFilePath)

  const agent: PromptSelectControl = {
    options: () => input.controls.agents.options.map((id) => ({ id, label: corvaneAgentLabel(id, t) })),
    current: () => input.controls.agents.current,
    onSelect: (id) => input.controls.agents.select(id),
    keybind: () => command.keybindParts("agent.cycle"),
  }
  const variant: PromptSelectControl = {
    options: () => ["default", ...selection().variant.list()].map((id) => ({ id, label: variantLabel(id, t) })),
    current: () => selection().variant.current() ?? "default",
    onSelect: (id) => selection().variant.set(id === "default" ? undefined : id),
    keybind: () => command.keybindParts("model.variant.cycle"),
  }

  const addToHistory = (parts: Prompt, mode: PromptMode) =>
    history.add(parts, mode, mode === "shell" ? [] : historyComments(prompt(), comments))
  const showField = () => {
    if (!editor?.isConnected) return
    editor.focus()
    setCursorPosition(editor, prompt().cursor() ?? 0)
    editor.scrollIntoView({ block: "nearest" })
  }

  const pipeline = createPromptSubmit({
    prompt: { capture: (scope) => (scope ? prompts.capture(scope) : prompt()) },
    info: () => sync().session.get(sessionID() ?? ""),
    working,
    autoAccept: permissions.autoAccept,
    permissionOverride: permissions.permissionOverride,
    strategy: strategies.strategy.current,
    beforeStrategy,
    studio: local.studio.current,
    get model() {
      return selection()
    },
    addToHistory,
    onReturned: () => requestAnimationFrame(showField),
    newSessionWorktree: () => input.newSessionWorktree,
    onNewSessionWorktreeReset: () => input.onNewSessionWorktreeReset?.(),
    shouldQueue: () => input.shouldQueue?.() ?? false,
    onQueue: (draft) => input.onQueue?.(draft),
    onAbort: () => input.onAbort?.(),
    onSubmit: () => input.onSubmit?.(),
    takeComments: () => takeComments(comments),
    onSessionCreated: (id) => input.onSessionCreated?.(id),
  })

  const controller = createPromptInputV2Controller({
    ...sources,
    ...useAttachments(),
    store: () => prompt().store,
    identity: prompt,
    history: {
      entries: (mode) =>
        history.entries(mode).map((entry) => {
          const { prompt, comments } = normalizePromptHistoryEntry(entry)
          return { prompt, metadata: comments }
        }),
      capture: () => historyComments(prompt(), comments),
      restore: (entries) => restoreHistoryComments(entries, prompt(), comments),
    },
    onContextRemove: ({ path, commentID }) => commentID && comments.remove(path, commentID),
    openContext(key) {
      const item = prompt()
        .context.items()
        .find((item) => item.key === key)
      if (item) openComment(item, input.controls, sync(), layout, files, comments)
    },
    onEditor(element) {
      editor = element
      input.ref?.(element)
    },
    view: {
      placeholder: () => promptDesignPlaceholder(prompt().mode.current(), t),
      get agent() {
        return input.controls.agents.visible && input.controls.agents.options.length ? agent : undefined
      },
      variant,
      submit: {
        working,
        stopping: () => pipeline.isLoading() || (working() && prompt().isBlank()),
        blocked: () => pipeline.creating(),
        hasPayload: () => isNormal() && strategies.strategy.current() !== undefined,
        onSubmit(byKey) {
          // a stray Enter repeats no strategy: that takes a word, or a press on the button
          if (byKey && isNormal() && prompt().isBlank() && hasRun()) return
          void ((isNormal() && runPageCommand(prompt())) || pipeline.handleSubmit())
        },
        onStop: () => pipeline.abort(),
      },
    },
  })

  // also a follow-up that waits when the composer starts: it has left the queue, and is nowhere else
  const editID = createMemo(() => input.edit?.id)
  createEffect(
    on(editID, () => {
      const { edit } = input
      if (!edit) return
      const target = prompt()
      batch(() => {
        addToHistory(target.current(), target.mode.current()) // the text that stood in the field can be called back
        for (const { key } of target.context.items()) target.context.remove(key)
        for (const item of edit.context) target.context.add(item)
        controller.closeShell()
        target.set(edit.prompt, promptLength(edit.prompt))
        choose(edit, target, local, edit.sessionID)
      })
      controller.restoreFocus()
      input.onEditLoaded?.()
    }),
  )

  command.register("prompt-input", () => [
    {
      id: "file.attach",
      title: t("prompt.action.attachFile"),
      category: t("command.category.file"),
      keybind: "mod+u",
      disabled: controller.mode() === "shell",
      onSelect: controller.attach,
    },
    {
      id: "prompt.mode.shell",
      title: t("command.prompt.mode.shell"),
      category: t("command.category.session"),
      keybind: "mod+shift+x",
      disabled: controller.mode() === "shell",
      onSelect: controller.openShell,
    },
    {
      id: "prompt.mode.normal",
      title: t("command.prompt.mode.normal"),
      category: t("command.category.session"),
      keybind: "mod+shift+e",
      disabled: controller.mode() !== "shell",
      onSelect: controller.closeShell,
    },
  ])

  return {
    ...controller,
    ...strategies,
    get model() {
      return input.controls.model
    },
    get agents() {
      return input.controls.agents
    },
    get sessionID() {
      return sessionID()
    },
    /** Another one once another draft or session is shown. */
    shownPrompt: prompt,
    creating: pipeline.creating,
    permissions: permissions.control,
    studio: local.studio,
    skill: { current: () => prompt().skill.current(), set: (skill?: SkillSelection) => prompt().skill.set(skill) },
    activeFilePath,
    /** Appends an instruction as a paragraph of its own. */
    insertText: (instruction: string) => prompt().append(`${instruction}\n\n`, "\n\n"),
  }
}
export type ComposerController = ReturnType<typeof usePromptInputV2Controller>

// Plain pieces in place of those that aren't built yet. The state under them is the real one.
import { createEffect, createRoot, createSignal, For, onCleanup, Show, type ParentProps } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { settings } from "./settings.ts"
import { useLocal } from "../state/local.ts"
import { usePrompt } from "../state/prompt.ts"
import { useSDK, useSync } from "../sync/contexts.ts"
import { formatServerError, type Translate } from "../sync/error-text.ts"
import { ButtonV2 } from "../ui/controls/button.tsx"
import { showToast } from "../ui/overlays/toast.tsx"
import { Column } from "../session-layout/column.tsx"
import "./stand-in.css"

// Stand-in until G4
export const Bench = (props: ParentProps<{ waiting?: boolean; ref?: (element: HTMLElement) => void }>) => (
  <div data-slot="bench" data-waiting={props.waiting ? "" : undefined} ref={(element) => props.ref?.(element)}>
    <Column>{props.children}</Column>
  </div>
)

export const showFailure = (t: Translate, key: string, error: unknown) =>
  showToast({ variant: "error", title: t(key), description: formatServerError(error, t) })

export type Send = (sessionID: string) => Promise<void>

// Stand-in until F5
export const PromptField = (props: {
  sessionID?: string | undefined
  ref?: (element: HTMLElement) => void
  onSend?: (send: Send) => Promise<void>
  onSent?: () => void
}) => {
  const [prompt, local, sync, sdk, { t }] = [usePrompt(), useLocal(), useSync(), useSDK(), useLanguage()]
  const [isSending, setSending] = createSignal(false)
  const text = () => prompt.current().reduce((all, part) => all + ("content" in part ? part.content : ""), "")
  const isWorking = () => props.sessionID !== undefined && sync().data.session_working(props.sessionID)

  /** Who writes faster than the folder loads needn't send twice. */
  const chosen = () =>
    new Promise<void>((resolve) =>
      createRoot((dispose) =>
        createEffect(() => {
          // what can't be loaded never gets complete
          const timer = setTimeout(resolve, settings.PROMPT_PATIENCE_MS)
          onCleanup(() => clearTimeout(timer))
          if (!(local.agent.current() && local.model.current()) && sync().status !== "complete") return
          resolve()
          queueMicrotask(dispose)
        }),
      ),
    )

  const submit = async () => {
    const content = text().trim()
    if (!content || isSending()) return
    setSending(true)
    await chosen()
    const [agent, model] = [local.agent.current(), local.model.current()]
    if (!agent || !model) {
      setSending(false)
      showToast({ title: t("prompt.toast.modelAgentRequired.title") })
      return
    }
    const session = prompt.capture()
    const send: Send = async (sessionID) => {
      const variant = local.model.variant.current()
      await sdk().client.session.promptAsync({
        sessionID: sessionID as never,
        agent: agent.name,
        model: { providerID: model.provider.id, modelID: model.id },
        ...(variant !== undefined && { variant }),
        parts: [{ type: "text", text: content }],
      })
      session.reset()
      props.onSent?.()
    }
    try {
      await (props.onSend ? props.onSend(send) : send(props.sessionID!))
    } catch (error) {
      showFailure(t, "prompt.toast.promptSendFailed.title", error)
    } finally {
      setSending(false)
    }
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.isComposing) return
    event.preventDefault()
    void submit()
  }
  const stop = () =>
    sdk()
      .client.session.abort({ sessionID: props.sessionID as never })
      .catch((error: unknown) => showFailure(t, "common.requestFailed", error))

  return (
    <form
      data-slot="composer"
      onSubmit={(event) => {
        event.preventDefault()
        void submit()
      }}
    >
      <textarea
        ref={(element) => props.ref?.(element)}
        rows={3}
        autofocus
        placeholder={t("prompt.placeholder.simple")}
        aria-label={t("prompt.placeholder.simple")}
        value={text()}
        onInput={({ currentTarget: { value, selectionStart } }) =>
          prompt.set([{ type: "text", content: value, start: 0, end: value.length }], selectionStart)
        }
        onKeyDown={onKeyDown}
      />
      <div data-slot="tools">
        <select
          aria-label={t("session.plain.agent")}
          translate="no"
          onChange={(event) => local.agent.set(event.currentTarget.value)}
        >
          <For each={local.agent.list()}>
            {({ name }) => <option selected={name === local.agent.current()?.name}>{name}</option>}
          </For>
        </select>
        <select
          aria-label={t("session.plain.model")}
          translate="no"
          onChange={({ currentTarget: { value } }) => {
            const chosen = local.model.list()[Number(value)]
            if (chosen) void local.model.set({ providerID: chosen.provider.id, modelID: chosen.id }, { recent: true })
          }}
        >
          <For each={local.model.list()}>
            {(model, index) => (
              <option value={index()} selected={isSame(model, local.model.current())}>
                {model.name}
              </option>
            )}
          </For>
        </select>
        <Show when={isWorking()}>
          <ButtonV2 variant="neutral" onClick={() => void stop()}>
            {t("prompt.stop")}
          </ButtonV2>
        </Show>
        <ButtonV2 type="submit" variant="contrast" disabled={!text().trim() || isSending()}>
          {t("prompt.submit")}
        </ButtonV2>
      </div>
    </form>
  )
}
interface Chosen {
  readonly id: string
  readonly provider: { readonly id: string }
}
const isSame = (a: Chosen, b: Chosen | undefined) => a.id === b?.id && a.provider.id === b.provider.id

// Stand-in until G4
import { createSignal, For, Show, type JSX } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { useSDK } from "../../sync/contexts.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { Bench, showFailure } from "../stand-in.tsx"
import type { SessionComposerController } from "./state.ts"

export const SessionComposerRegion = (props: {
  state: SessionComposerController
  promptInput: JSX.Element
  onResponseSubmit: () => void
}) => {
  const sdk = useSDK()
  const { t } = useLanguage()
  const [isAnswering, setAnswering] = createSignal(false)
  const answer = (send: () => Promise<unknown>) => async () => {
    setAnswering(true)
    props.onResponseSubmit()
    await send().catch((error: unknown) => showFailure(t, "common.requestFailed", error))
    setAnswering(false)
  }
  const reply = (request: () => { id: string }, reply: "once" | "always" | "reject") =>
    answer(() => sdk().client.permission.reply({ requestID: request().id as never, reply }))
  return (
    <Bench waiting={props.state.blocked()}>
      <Show when={props.state.permissionRequest()}>
        {(request) => (
          <section data-slot="dock">
            <h2>{t("session.plain.permission")}</h2>
            <code>{[request().permission, ...request().patterns].join(" ")}</code>
            <div data-slot="answers">
              <ButtonV2 variant="contrast" disabled={isAnswering()} onClick={reply(request, "once")}>
                {t("ui.permission.allowOnce")}
              </ButtonV2>
              <ButtonV2 disabled={isAnswering()} onClick={reply(request, "always")}>
                {t("ui.permission.allowAlways")}
              </ButtonV2>
              <ButtonV2 variant="ghost" disabled={isAnswering()} onClick={reply(request, "reject")}>
                {t("ui.permission.deny")}
              </ButtonV2>
            </div>
          </section>
        )}
      </Show>
      <Show when={props.state.questionRequest()}>
        {(request) => (
          <section data-slot="dock">
            <For each={request().questions}>{({ question }) => <h2 translate="no">{question}</h2>}</For>
            <div data-slot="answers">
              <ButtonV2
                disabled={isAnswering()}
                onClick={answer(() => sdk().client.question.reject({ requestID: request().id }))}
              >
                {t("session.plain.question.reject")}
              </ButtonV2>
            </div>
          </section>
        )}
      </Show>
      {props.promptInput}
    </Bench>
  )
}

// The screen of one draft: the brief, the choices, the price and the order.
import { For, Match, onMount, Show, Switch, untrack } from "solid-js"
import type { StudioCatalogModel } from "../../../contract/studio.ts"
import { useLanguage } from "../../i18n/language.tsx"
import { useCorvaneNavigation } from "../../navigation/navigation-context.ts"
import { failureText } from "../../navigation/studio/service.ts"
import type { StudioDraft } from "../../navigation/studio/work.ts"
import { ButtonV2, IconButtonV2 } from "../../ui/controls/button.tsx"
import { FieldV2 } from "../../ui/controls/field.tsx"
import { SegmentedControlItemV2, SegmentedControlV2 } from "../../ui/controls/segmented-control.tsx"
import { SelectV2 } from "../../ui/controls/select.tsx"
import { TextareaV2 } from "../../ui/controls/text-field.tsx"
import { FirstIcon } from "../../ui/icons/icon.tsx"
import { ScrollView } from "../../ui/layout/scroll-view.tsx"
import { SettingsListV2, SettingsRowV2 } from "../../ui/layout/settings-list.tsx"
import { showToast } from "../../ui/overlays/toast.tsx"
import { TooltipV2 } from "../../ui/overlays/tooltip.tsx"
import { Chips } from "../chips.tsx"
import { modelLabelId, NsfwBadge, StudioModelPicker, useModelTexts } from "./catalogue.tsx"
import { createDraftEditor, type DraftEditor } from "./editor-state.ts"
import exampleImage from "./example.webp"
import { SourceLine, StudioKindIcon, VersionButton } from "./marks.tsx"
import { aspectOf, quickModels, secondsOf } from "./order.ts"
import { MAX_BRIEF, MOST_DURATION_CHIPS } from "./settings.ts"
import "./editor.css"

const kinds = ["image", "video"] as const
const quoteId = "corvane-studio-quote"

/** Made anew for each draft. */
export const StudioDraftEditor = (props: { draft: StudioDraft }) => {
  const { t } = useLanguage()
  const { studio } = useCorvaneNavigation()
  const draft = untrack(() => props.draft)
  const editor = createDraftEditor(draft)
  const title = () => {
    if (draft.reference) return t("corvane.studio.editImage")
    return t(draft.kind === "video" ? "corvane.studio.newVideo" : "corvane.studio.newImage")
  }

  const discard = () => {
    const isWritten = draft.prompt.trim() !== ""
    const restore = studio.discard(draft.id)
    if (!isWritten) return
    const actions = [{ label: t("corvane.dialog.archive.restore"), onClick: restore }]
    showToast({ title: t("corvane.studio.discarded"), actions })
  }

  const submit = (event: SubmitEvent) => {
    event.preventDefault()
    editor.submit()
  }
  return (
    <form class="corvane-studio corvane-studio-create" onSubmit={submit}>
      <ScrollView>
        <div class="corvane-studio-column corvane-studio-workspace" data-example={!draft.previous}>
          <header>
            <h1>{title()}</h1>
            <TooltipV2 value={t("corvane.studio.discard")}>
              <IconButtonV2
                variant="ghost-muted"
                icon={<FirstIcon name="trash" size="small" />}
                aria-label={t("corvane.studio.discard")}
                disabled={editor.busy()}
                onClick={discard}
              />
            </TooltipV2>
            <SegmentedControlV2 aria-label={t("corvane.studio.mediaType")} value={draft.kind}>
              <For each={kinds}>
                {(kind) => (
                  <SegmentedControlItemV2 value={kind} onClick={() => studio.newWork(draft.source, kind)}>
                    <StudioKindIcon kind={kind} />
                    {t(`corvane.studio.kind.${kind}`)}
                  </SegmentedControlItemV2>
                )}
              </For>
            </SegmentedControlV2>
          </header>
          <div class="corvane-studio-form">
            <Brief editor={editor} />
            <Show when={!draft.attempt}>
              <Options editor={editor} />
            </Show>
          </div>
          <Show when={!draft.previous}>
            <Example editor={editor} />
          </Show>
        </div>
      </ScrollView>
      <Launch editor={editor} />
    </form>
  )
}

const Brief = (props: { editor: DraftEditor }) => {
  const { t } = useLanguage()
  const { studio } = useCorvaneNavigation()
  const { draft, busy, edit, importAnswer } = untrack(() => props.editor)
  let field!: HTMLTextAreaElement
  onMount(() => field.focus({ preventScroll: true }))
  return (
    <div class="corvane-studio-brief">
      <Show when={draft.previous}>
        {(job) => (
          <VersionButton
            kind={draft.kind}
            label={t(draft.reference ? "corvane.studio.originalImage" : "corvane.studio.previousVersion")}
            onClick={() => studio.showJob(job())}
          />
        )}
      </Show>
      <SourceLine source={draft.source} />
      <FieldV2>
        <FieldV2.Label>{t(draft.reference ? "corvane.studio.changes" : "corvane.studio.brief")}</FieldV2.Label>
        <TextareaV2
          ref={field}
          rows={5}
          required
          maxLength={MAX_BRIEF}
          placeholder={t(draft.reference ? "corvane.studio.editPlaceholder" : `corvane.studio.${draft.kind}Prompt`)}
          value={draft.prompt}
          disabled={busy() || draft.attempt !== undefined}
          onInput={(event) => edit({ prompt: event.currentTarget.value })}
        />
      </FieldV2>
      <Show when={draft.source && draft.prompt === ""}>
        <ButtonV2 variant="ghost" disabled={busy()} onClick={importAnswer}>
          {t("corvane.handoff.importAnswer")}
        </ButtonV2>
      </Show>
    </div>
  )
}

const Options = (props: { editor: DraftEditor }) => {
  const { t } = useLanguage()
  const { studio } = useCorvaneNavigation()
  const { catalog, model } = untrack(() => props.editor)
  const whyNoModel = () => {
    const failure = catalog.failure()
    return failure ? failureText(failure, t) : t("corvane.studio.noModels")
  }
  return (
    <div class="corvane-studio-options">
      <Switch>
        <Match when={model()}>{(chosen) => <Choices editor={props.editor} model={chosen()} />}</Match>
        <Match when={catalog.loading()}>
          <p role="status">{t("corvane.studio.loading")}</p>
        </Match>
        <Match when={!catalog.loading()}>
          <p role="status">{whyNoModel()}</p>
          <div class="corvane-studio-actions">
            <ButtonV2 onClick={studio.media}>
              {t(catalog.failure()?.status === 401 ? "corvane.studio.signIn" : "corvane.studio.media")}
            </ButtonV2>
            <ButtonV2 variant="ghost" onClick={catalog.load}>
              {t("corvane.browser.refresh")}
            </ButtonV2>
          </div>
        </Match>
      </Switch>
    </div>
  )
}

const Choices = (props: { editor: DraftEditor; model: StudioCatalogModel }) => {
  const { t } = useLanguage()
  const { studio } = useCorvaneNavigation()
  const { draft, busy, models, pick, edit } = untrack(() => props.editor)
  const { nameOf, purposeOf } = useModelTexts()
  const recent = () => studio.recentModels(draft.kind)
  const quick = () => quickModels(models(), props.model, recent())
  const aspects = () => [undefined, ...props.model.aspects.filter((aspect) => aspect !== "auto")]
  const inSeconds = (seconds: number) => t("corvane.studio.seconds", { seconds })
  return (
    <SettingsListV2>
      <SettingsRowV2
        title={<span id={modelLabelId}>{t("corvane.studio.model")}</span>}
        description={
          <span class="corvane-studio-current-model">
            <NsfwBadge model={props.model} /> {purposeOf(props.model, draft.kind)}
          </span>
        }
      >
        <Show when={quick().length}>
          <Chips
            label={t("corvane.studio.quickModels")}
            options={quick()}
            text={nameOf}
            disabled={busy()}
            onChoose={pick}
          />
        </Show>
        <StudioModelPicker
          models={models()}
          current={props.model}
          kind={draft.kind}
          recent={recent()}
          disabled={busy()}
          onSelect={pick}
          onNsfw={studio.nsfw}
        />
      </SettingsRowV2>
      <Show when={props.model.aspects.length}>
        <SettingsRowV2 title={t("corvane.studio.aspect")}>
          <Chips
            label={t("corvane.studio.aspect")}
            options={aspects()}
            text={(aspect) => aspect ?? t("corvane.studio.auto")}
            isChosen={(aspect) => aspect === aspectOf(props.model, draft)}
            disabled={busy()}
            onChoose={(aspect) => edit({ aspect })}
          />
        </SettingsRowV2>
      </Show>
      <Show when={props.model.seconds?.values}>
        {(durations) => (
          <SettingsRowV2 title={t("corvane.studio.duration")}>
            <Show
              when={durations().length <= MOST_DURATION_CHIPS}
              fallback={
                <SelectV2
                  appearance="inline"
                  numeric
                  aria-label={t("corvane.studio.duration")}
                  options={durations()}
                  current={secondsOf(props.model, draft)}
                  label={inSeconds}
                  disabled={busy()}
                  onSelect={(seconds) => edit({ seconds: seconds ?? undefined })}
                />
              }
            >
              <Chips
                label={t("corvane.studio.duration")}
                options={durations()}
                text={inSeconds}
                isChosen={(seconds) => seconds === secondsOf(props.model, draft)}
                disabled={busy()}
                onChoose={(seconds) => edit({ seconds })}
              />
            </Show>
          </SettingsRowV2>
        )}
      </Show>
    </SettingsListV2>
  )
}

const Example = (props: { editor: DraftEditor }) => {
  const { t } = useLanguage()
  const { draft, busy, edit } = untrack(() => props.editor)
  const prompt = () => t(`corvane.studio.example.${draft.kind}`)
  return (
    <section class="corvane-studio-example">
      <img src={exampleImage} width={760} height={950} alt="" draggable={false} />
      <div>
        <h2>{t("corvane.studio.exampleTitle")}</h2>
        <p>{prompt()}</p>
        <ButtonV2
          variant="outline"
          disabled={busy() || draft.attempt !== undefined || draft.prompt.trim() !== ""}
          onClick={() => edit({ prompt: prompt() })}
        >
          {t("corvane.studio.useExample")}
        </ButtonV2>
      </div>
    </section>
  )
}

const Launch = (props: { editor: DraftEditor }) => {
  const { t } = useLanguage()
  const { draft, busy, cost, problem, offersRetry, retryEstimate, canSubmit } = untrack(() => props.editor)
  const action = () => {
    if (!draft.attempt) return t("corvane.studio.generate")
    return t(busy() ? "corvane.studio.submitting" : "corvane.studio.retryOrder")
  }
  return (
    <footer class="corvane-studio-launch">
      <div class="corvane-studio-column">
        <Show when={problem()}>
          <div class="corvane-studio-quote-error">
            <p class="corvane-studio-error" role="status">
              {problem()}
            </p>
            <Show when={offersRetry()}>
              <ButtonV2 variant="ghost" size="small" disabled={busy()} onClick={retryEstimate}>
                {t("corvane.studio.retryEstimate")}
              </ButtonV2>
            </Show>
          </div>
        </Show>
        <p id={quoteId} aria-live="polite" aria-atomic="true">
          <small>{t("corvane.studio.cost")}</small> <strong>{cost()}</strong>
        </p>
        <ButtonV2
          type="submit"
          variant="contrast"
          size="large"
          aria-describedby={quoteId}
          aria-busy={busy()}
          disabled={!canSubmit()}
        >
          <span>{action()}</span>
          <FirstIcon name="arrow-right" />
        </ButtonV2>
      </div>
    </footer>
  )
}

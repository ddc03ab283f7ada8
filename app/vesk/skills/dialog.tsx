import { createMemo, createSignal, For, onMount, Show, untrack } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import type { PromptSkill } from "../../state/prompt/state.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { TextInputV2 } from "../../ui/controls/text-field.tsx"
import { FirstIcon } from "../../ui/icons/icon.tsx"
import { useDialog } from "../../ui/overlays/dialog-stack.tsx"
import { Dialog } from "../../ui/overlays/first-dialog.tsx"
import { matchingSections, skillSections, type ListedSkill, type SkillItem } from "./sections.ts"
import "./dialog.css"

export interface SkillsDialogProps {
  load?: () => Promise<ReadonlyArray<ListedSkill>>
  initial?: ReadonlyArray<PromptSkill>
  select: (skills: PromptSkill[]) => void
  /** The choice opens a new draft, so it can't be empty. */
  newChat?: boolean
}

export const DialogCorvaneSkills = (props: SkillsDialogProps) => {
  const { t } = useLanguage()
  const dialog = useDialog()
  const [skills, setSkills] = createSignal<ReadonlyArray<ListedSkill>>([])
  const [note, setNote] = createSignal<"common.loading" | "common.requestFailed" | "corvane.skills.empty">(
    "common.loading",
  )
  const [query, setQuery] = createSignal("")
  const [selection, setSelection] = createSignal(untrack(() => [...(props.initial ?? [])]))
  const sections = createMemo(() => matchingSections(skillSections(skills(), t), query()))

  onMount(async () => {
    try {
      setSkills((await props.load?.()) ?? [])
      setNote("corvane.skills.empty")
    } catch {
      setNote("common.requestFailed")
    }
  })

  const isChosen = (item: SkillItem) => selection().some(({ name }) => name === item.name)

  const toggle = (item: SkillItem) =>
    setSelection(
      isChosen(item)
        ? selection().filter(({ name }) => name !== item.name)
        : [...selection(), { name: item.name, title: item.title }],
    )

  const apply = () => {
    props.select(selection())
    dialog.closeSelf()
  }

  return (
    <Dialog fit class="corvane-skills-dialog" title={t("corvane.skills.title")}>
      <p>{t(props.newChat ? "corvane.skills.newChat" : "corvane.skills.insert")}</p>
      <TextInputV2
        type="search"
        autofocus
        leadingIcon={<FirstIcon name="magnifying-glass" size="small" />}
        aria-label={t("corvane.skills.search")}
        placeholder={t("corvane.skills.search")}
        onInput={(event) => setQuery(event.currentTarget.value)}
      />
      <div data-slot="skills">
        <For each={sections()} fallback={<p role="status">{t(note())}</p>}>
          {(section) => (
            <section>
              <h3>
                <FirstIcon name={section.icon} size="small" />
                {section.title}
              </h3>
              <For each={section.items}>
                {(item) => (
                  <button
                    type="button"
                    class="corvane-skill-option"
                    aria-pressed={isChosen(item)}
                    onClick={() => toggle(item)}
                  >
                    <strong>{item.title}</strong>
                    <FirstIcon name={isChosen(item) ? "check" : "plus"} size="small" />
                    <Show when={item.description}>
                      <small>{item.description}</small>
                    </Show>
                  </button>
                )}
              </For>
            </section>
          )}
        </For>
      </div>
      <footer>
        <ButtonV2 variant="ghost" onClick={() => dialog.closeSelf()}>
          {t("common.cancel")}
        </ButtonV2>
        <ButtonV2 variant="contrast" disabled={props.newChat && !selection().length} onClick={apply}>
          {t("corvane.skills.apply")}
        </ButtonV2>
      </footer>
    </Dialog>
  )
}

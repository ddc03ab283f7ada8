import { For, Show, type ParentProps } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { useSettings } from "../../settings/settings.tsx"
import { codeColorSlots, hexOf, resolvePreviewSyntaxColor, type CodeColorSlot } from "../../theme/code-colors.ts"
import { useTheme } from "../../theme/theme.tsx"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { SettingsSection } from "../page.tsx"

const presets = [
  { id: "muted", label: "corvane.settings.codeColors.presetMuted" },
  { id: "vivid", label: "corvane.settings.codeColors.presetVivid" },
  { id: "intense", label: "corvane.settings.codeColors.presetIntense" },
] as const

type Change = "add" | "delete"
/** In the colour that code has on the screen: the theme calms the chosen one. */
const Token = (
  props: ParentProps<{ of: `diff-${Change}-text` | `code-${Exclude<CodeColorSlot, `diff${string}`>}` }>,
) => <span style={{ color: `var(--${props.of})` }}>{props.children}</span>
const Line = (props: ParentProps<{ change: Change; number: number; sign: string }>) => (
  <div data-slot="line" style={{ background: `var(--diff-${props.change}-line)` }}>
    <small>{props.number}</small> <Token of={`diff-${props.change}-text`}>{props.sign}</Token> {props.children}
  </div>
)

export const CodeColorsSection = () => {
  const { t } = useLanguage()
  const { appearance } = useSettings()
  const theme = useTheme()
  const preview: typeof resolvePreviewSyntaxColor = (...choice) => {
    theme.painted()
    return resolvePreviewSyntaxColor(...choice)
  }
  const colorOf = (slot: CodeColorSlot) => preview(slot, appearance.codeColorPreset(), appearance.codeColors())
  return (
    <SettingsSection
      component="code-colors"
      title={
        <>
          {t("corvane.settings.codeColors.title")}
          <Show when={Object.values(appearance.codeColors()).some(Boolean)}>
            <ButtonV2 size="small" variant="ghost-muted" onClick={appearance.resetCodeColors}>
              {t("corvane.settings.codeColors.reset")}
            </ButtonV2>
          </Show>
        </>
      }
    >
      <div data-component="settings-tiles" role="group" aria-label={t("corvane.settings.codeColors.presetLabel")}>
        <For each={presets}>
          {({ id, label }) => (
            <button
              type="button"
              data-active={appearance.codeColorPreset() === id}
              aria-pressed={appearance.codeColorPreset() === id}
              onClick={() => appearance.setCodeColorPreset(id)}
            >
              <span data-slot="swatches">
                <For each={["diffAdd", "diffDelete", "keyword"] as const}>
                  {(slot) => <i style={{ background: preview(slot, id) }} />}
                </For>
              </span>
              {t(label)}
            </button>
          )}
        </For>
      </div>
      <div data-slot="preview" dir="ltr" translate="no" aria-hidden="true">
        <div data-slot="bar">
          <small>•••</small>
          <span>serve.js</span>
          <Token of="diff-add-text">+1</Token>
          <Token of="diff-delete-text">−1</Token>
        </div>
        <Line change="delete" number={6} sign="−">
          <Token of="code-keyword">const</Token> PORT = <Token of="code-constant">3000</Token>;{" "}
          <Token of="code-comment">{"// old"}</Token>
        </Line>
        <Line change="add" number={7} sign="+">
          <Token of="code-keyword">const</Token> <Token of="code-type">HOURS</Token> ={" "}
          <Token of="code-primitive">require</Token>(<Token of="code-string">'./hours'</Token>);
        </Line>
      </div>
      <div data-slot="colors">
        <For each={codeColorSlots}>
          {(slot) => (
            <label title={t(`corvane.settings.codeColors.${slot}`)}>
              <input
                type="color"
                value={hexOf(colorOf(slot))}
                onInput={(event) => appearance.setCodeColor(slot, event.currentTarget.value)}
              />
              {t(`corvane.settings.codeColors.${slot}`)}
            </label>
          )}
        </For>
      </div>
    </SettingsSection>
  )
}

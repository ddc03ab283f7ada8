import { For, Show, type ParentProps } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { useSettings } from "../../settings/settings.tsx"
import { codeColorSlots, resolvePreviewSyntaxColor, type CodeColorSlot } from "../../theme/code-colors.ts"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { SettingsSection } from "../page.tsx"

const presets = [
  { id: "muted", label: "corvane.settings.codeColors.presetMuted" },
  { id: "vivid", label: "corvane.settings.codeColors.presetVivid" },
  { id: "intense", label: "corvane.settings.codeColors.presetIntense" },
] as const

export const CodeColorsSection = () => {
  const { t } = useLanguage()
  const { appearance } = useSettings()
  const colorOf = (slot: CodeColorSlot) =>
    resolvePreviewSyntaxColor(slot, appearance.codeColorPreset(), appearance.codeColors())
  const Token = (props: ParentProps<{ of: CodeColorSlot }>) => (
    <span style={{ color: colorOf(props.of) }}>{props.children}</span>
  )
  const Line = (props: ParentProps<{ of: "diffAdd" | "diffDelete"; number: number; sign: string }>) => (
    <div data-slot="line" style={{ background: `color-mix(in srgb, ${colorOf(props.of)} 22%, transparent)` }}>
      <small>{props.number}</small> <Token of={props.of}>{props.sign}</Token> {props.children}
    </div>
  )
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
                  {(slot) => <i style={{ background: resolvePreviewSyntaxColor(slot, id) }} />}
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
          <Token of="diffAdd">+1</Token>
          <Token of="diffDelete">−1</Token>
        </div>
        <Line of="diffDelete" number={6} sign="−">
          <Token of="keyword">const</Token> PORT = <Token of="constant">3000</Token>;{" "}
          <Token of="comment">{"// old"}</Token>
        </Line>
        <Line of="diffAdd" number={7} sign="+">
          <Token of="keyword">const</Token> <Token of="type">HOURS</Token> = <Token of="primitive">require</Token>(
          <Token of="string">'./hours'</Token>);
        </Line>
      </div>
      <div data-slot="colors">
        <For each={codeColorSlots}>
          {(slot) => (
            <label title={t(`corvane.settings.codeColors.${slot}`)}>
              <input
                type="color"
                value={colorOf(slot)}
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

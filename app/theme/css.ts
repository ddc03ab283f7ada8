import type { DesktopTheme } from "./desktop-theme.ts"
import { resolveThemeVariantV2 } from "./tokens-v2.ts"
import { resolveThemeVariant, themeToCss } from "./tokens.ts"

export type Mode = "light" | "dark"

/** All variables of a theme as declarations. */
export const declarationsOf = (theme: DesktopTheme, mode: Mode): string => {
  const dark = mode === "dark"
  return [resolveThemeVariant(theme[mode], dark), resolveThemeVariantV2(theme[mode], dark)].map(themeToCss).join("\n")
}

/** The whole rule for a page in that theme. */
export const ruleOf = (declarations: string, mode: Mode, selector = ":root"): string =>
  `${selector} {
  color-scheme: ${mode};
  --text-mix-blend-mode: ${mode === "dark" ? "plus-lighter" : "multiply"};
  ${declarations}
}`

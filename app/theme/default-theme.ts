import { declarationsOf, ruleOf } from "./css.ts"
import type { DesktopTheme } from "./desktop-theme.ts"

/** For the build: the colours that hold until a theme has been read. A theme's own rule lies outside the layers and wins. */
export const defaultThemeCss = (theme: DesktopTheme): string =>
  `@layer tokens {
${ruleOf(declarationsOf(theme, "light"), "light")}
${ruleOf(declarationsOf(theme, "dark"), "dark", ':root[data-color-scheme="dark"]')}
}`

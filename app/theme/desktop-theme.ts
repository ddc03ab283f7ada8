/** A theme as its file holds it. */
export interface DesktopTheme {
  $schema?: string
  name: string
  id: string
  light: ThemeVariant
  dark: ThemeVariant
}

/** Exactly one of `palette` and `seeds`, all hex colours. The overrides replace what the engine makes of them. */
export interface ThemeVariant {
  palette?: ThemeSeeds & { ink?: string; accent?: string; interactive?: string }
  seeds?: ThemeSeeds & { interactive: string }
  /** By name of the variable, without its hyphens. */
  overrides?: Record<string, string>
  /** The same for the second generation of variables. */
  v2Overrides?: Record<string, string>
}

interface ThemeSeeds {
  neutral: string
  primary: string
  success: string
  warning: string
  error: string
  info: string
  diffAdd?: string
  diffDelete?: string
}

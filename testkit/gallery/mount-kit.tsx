import { render } from "@solidjs/testing-library"
import type { JSX } from "solid-js"
import { Kit, type Scheme } from "./kit.tsx"
import { setLanguage, type Language } from "./language.ts"

/** For tests: a component of the kit with everything around it that it needs. English unless told otherwise. */
export const mountKit = (ui: () => JSX.Element, options: { language?: Language; scheme?: Scheme } = {}) => {
  setLanguage(options.language ?? "en")
  return render(() => <Kit scheme={options.scheme}>{ui()}</Kit>)
}

import { createEffect, createSignal, on } from "solid-js"
import { useLanguage } from "../i18n/language.tsx"
import { marks } from "../ui/icons/marks.ts"

/** The place at the end of the title bar where a page may put its own buttons. */
export const useTitlebarRightMount = () => {
  const { direction } = useLanguage()
  const [mount, setMount] = createSignal<HTMLElement>()
  createEffect(on(direction, () => setMount(document.querySelector<HTMLElement>(marks.titlebarRight) ?? undefined)))
  return mount
}

import type { PelkProblem } from "../../contract/pelk.ts"
import { useLanguage } from "../i18n/language.tsx"
import { usePelkPages } from "../platform/pelk-pages.ts"
import { usePlatform } from "../platform/platform.ts"

/** Gives the button of a notice about that problem: the way to the plan, where another one helps. */
export const usePlanAction = () => {
  const { t } = useLanguage()
  const { openExternal } = usePlatform()
  const pages = usePelkPages()
  return (problem: PelkProblem | undefined) => {
    const page = (problem === "no_models" || problem === "denied") && pages()?.topUp
    return page ? [{ label: t("corvane.credits.manage"), onClick: () => openExternal?.(page) }] : []
  }
}

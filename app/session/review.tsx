// Stand-in until F11
import type { JSX } from "solid-js"
import type { FileDiff } from "../../contract/file-diff.ts"
import { useLanguage } from "../i18n/language.tsx"
import type { SessionPageState } from "./page-state.ts"

export const createSessionReview = (_input: { page: SessionPageState }) => {
  const { t } = useLanguage()
  return {
    hasReview: () => false,
    reviewCount: () => 0,
    /** What a narrow window shows under its "changes" tab. */
    narrow: (): JSX.Element => <p data-component="page-notice">{t("session.plain.panel")}</p>,
    /** The ways from a turn's result into the side panel; absent, their buttons are. */
    openResultFile: undefined as ((path: string) => void) | undefined,
    openResultDiff: undefined as ((diffs: ReadonlyArray<FileDiff>, path: string) => void) | undefined,
  }
}
export type SessionReview = ReturnType<typeof createSessionReview>

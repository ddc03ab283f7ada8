import type { JSX, ParentProps } from "solid-js"
import { FileIcon } from "../../session-layout/file-icon.tsx"
import { ButtonV2 } from "../../ui/controls/button.tsx"
import { useI18n } from "../../ui/i18n.tsx"
import { Icon } from "../../ui/icons/icon.tsx"
import "./session-review.css"

/** In the middle of a panel that has nothing to show. */
export const EmptyState = (
  props: ParentProps<{ icon?: JSX.Element; title?: string; description?: string | undefined }>,
) => (
  <div data-slot="session-review-v2-empty">
    {props.icon}
    {props.title && <b>{props.title}</b>}
    <p>{props.description}</p>
    {props.children}
  </div>
)

export const SessionReviewEmptyChangesV2 = () => {
  const { t } = useI18n()
  return (
    <EmptyState
      icon={<Icon name="review" size="large" />}
      title={t("ui.sessionReviewV2.empty.changes.title")}
      description={t("ui.sessionReviewV2.empty.changes.description")}
    />
  )
}

interface InitGitProps {
  pending: boolean
  onInitGit(): void
}

export const InitGitButton = (props: InitGitProps) => {
  const { t } = useI18n()
  return (
    <ButtonV2 disabled={props.pending} onClick={() => props.onInitGit()}>
      {t(props.pending ? "ui.sessionReviewV2.empty.noGit.actionLoading" : "ui.sessionReviewV2.empty.noGit.action")}
    </ButtonV2>
  )
}

export const SessionReviewEmptyNoGitV2 = (props: InitGitProps) => {
  const { t } = useI18n()
  return (
    <EmptyState
      icon={<FileIcon node={{ path: ".gitignore", type: "file" }} mono />}
      title={t("ui.sessionReviewV2.empty.noGit.title")}
      description={t("ui.sessionReviewV2.empty.noGit.description")}
    >
      <InitGitButton {...props} />
    </EmptyState>
  )
}

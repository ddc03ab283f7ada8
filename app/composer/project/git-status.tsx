import { Show } from "solid-js"
import { useLanguage } from "../../i18n/language.tsx"
import { Icon } from "../../ui/icons/icon.tsx"
import { TooltipV2 } from "../../ui/overlays/tooltip.tsx"
import "./git-status.css"

/** On which branch the agent works, or will. */
export const PromptGitStatus = (props: { branch: string | undefined; noGit?: boolean }) => {
  const { t } = useLanguage()
  return (
    <Show when={props.noGit ? t("session.new.git.none") : props.branch}>
      {(label) => (
        <TooltipV2 placement="top" value={label()} class="corvane-git-status">
          <Icon name="branch" size="small" />
          <bdi class="one-line" translate="no">
            {label()}
          </bdi>
        </TooltipV2>
      )}
    </Show>
  )
}

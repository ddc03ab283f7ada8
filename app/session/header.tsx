// The session's two toggles, at the end of the window's title bar.
import { Show } from "solid-js"
import { Portal } from "solid-js/web"
import { useTitlebarRightMount } from "../frame/titlebar-mount.ts"
import { useLanguage } from "../i18n/language.tsx"
import { useCommand } from "../settings/command.tsx"
import { SESSION_PREVIEW_TAB } from "../state/layout/session-tabs.ts"
import { ButtonV2, IconButtonV2 } from "../ui/controls/button.tsx"
import { FirstIcon } from "../ui/icons/icon.tsx"
import { TooltipV2 } from "../ui/overlays/tooltip.tsx"
import { KeybindV2 } from "../ui/status/keybind.tsx"
import type { SessionPageState } from "./page-state.ts"
import { togglePanelTab } from "./side-panel/commands.ts"
import "./header.css"

export const SessionHeader = (props: { page: SessionPageState }) => {
  const mount = useTitlebarRightMount()
  return (
    <Show when={props.page.panel.isDesktop() && mount()} keyed>
      {(mount) => (
        <Portal mount={mount}>
          <SessionHeaderV2Actions page={props.page} />
        </Portal>
      )}
    </Show>
  )
}

const SessionHeaderV2Actions = (props: { page: SessionPageState }) => {
  const command = useCommand()
  const { t } = useLanguage()
  const isShown = (tab: string) => props.page.view().reviewPanel.opened() && props.page.tabState.activeTab() === tab
  const toggle = (tab: string) => togglePanelTab(props.page, tab)
  const reviewKeys = () => command.keybindParts("review.toggle")
  return (
    <div
      data-component="session-header-actions"
      // while there is no panel to show, the tour shows what opens it
      data-tour={props.page.view().reviewPanel.opened() ? undefined : "right-panel"}
    >
      <Show when={props.page.canPreview()}>
        <TooltipV2 placement="bottom" value={t("session.preview.toggle")}>
          <IconButtonV2
            icon={<FirstIcon name="globe" />}
            variant={isShown(SESSION_PREVIEW_TAB) ? "neutral" : "ghost-muted"}
            aria-label={t("session.tab.preview")}
            aria-expanded={isShown(SESSION_PREVIEW_TAB)}
            aria-controls="review-panel"
            data-action="session-preview-toggle"
            onClick={() => toggle(SESSION_PREVIEW_TAB)}
          />
        </TooltipV2>
      </Show>
      <TooltipV2
        placement="bottom"
        value={
          <>
            {t("corvane.review.changes")}
            <Show when={reviewKeys().length}>
              <KeybindV2 keys={reviewKeys()} />
            </Show>
          </>
        }
      >
        <ButtonV2
          icon="sidebar-right"
          variant={isShown("review") ? "neutral" : "ghost-muted"}
          aria-expanded={isShown("review")}
          aria-controls="review-panel"
          data-action="session-review-toggle"
          onClick={() => toggle("review")}
        >
          {t("corvane.review.changes")}
        </ButtonV2>
      </TooltipV2>
    </div>
  )
}

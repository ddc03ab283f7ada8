// Stand-in until F10
import { Show, Suspense } from "solid-js"
import type { SessionPageState } from "./page-state.ts"
import type { SessionReview } from "./review.tsx"
import { SessionSidePanel } from "./side-panel/panel.tsx"

export const SessionSidePane = (props: { page: SessionPageState; review: SessionReview }) => (
  <Show when={props.page.panel.desktopV2ReviewOpen() || props.page.panel.desktopFileTreeOpen()}>
    <Suspense>
      <SessionSidePanel page={props.page} review={props.review} />
    </Suspense>
  </Show>
)

// Stand-in until F9
import { Column } from "../../session-layout/column.tsx"
import { sessionTitle } from "../../sync/error-text.ts"
import type { SessionPageState } from "../page-state.ts"

/** The timeline gives it a bar of `--header-height` that sticks at its top. */
export const TimelineHeader = (props: { page: SessionPageState }) => (
  <Column>
    <h1 data-slot="session-title" translate="no">
      {sessionTitle(props.page.info()?.title)}
    </h1>
  </Column>
)

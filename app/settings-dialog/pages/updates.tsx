// Stand-in until H8
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsUpdatesV2 = (_props: { onReleaseHistory: () => void }) => (
  <PageNotBuilt title="settings.general.section.updates" />
)

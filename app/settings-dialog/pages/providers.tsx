// Stand-in until H2
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsProvidersV2 = (_props: { directory: () => string | undefined; onBack: () => void }) => (
  <PageNotBuilt title="settings.providers.title" />
)

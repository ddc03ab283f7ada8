// Stand-in until H3
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsModelsV2 = () => <PageNotBuilt title="settings.models.title" />

// Stand-in until H8
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsAppearanceV2 = () => <PageNotBuilt title="corvane.settings.appearance" />

// Stand-in until H8
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsDesktopControlV2 = () => <PageNotBuilt title="corvane.settings.desktopControl.section" />

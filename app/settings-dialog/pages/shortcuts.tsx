// Stand-in until H8
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsKeybinds = (_props: { v2?: boolean }) => <PageNotBuilt title="settings.tab.shortcuts" />

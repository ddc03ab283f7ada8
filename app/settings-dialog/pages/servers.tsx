// Stand-in until H7
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsServersV2 = () => <PageNotBuilt title="status.popover.tab.servers" />

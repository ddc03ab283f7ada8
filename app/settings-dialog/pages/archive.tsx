// Stand-in until H8
import { PageNotBuilt } from "./stand-in.tsx"

export const SettingsArchiveV2 = () => <PageNotBuilt title="corvane.dialog.archive.title" />

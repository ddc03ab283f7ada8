// Stand-in until H8
import { PageNotBuilt } from "./stand-in.tsx"

export const CorvaneReleaseNotes = (_props: { version: string | undefined }) => (
  <PageNotBuilt title="corvane.release.history" />
)

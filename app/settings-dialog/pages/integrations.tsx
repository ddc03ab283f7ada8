// Stand-in until H9
import type { ServerKey } from "../../client/connection.ts"
import { PageNotBuilt } from "./stand-in.tsx"

export const CorvaneIntegrations = (_props: { server: ServerKey; directory: string | undefined }) => (
  <PageNotBuilt title="corvane.integrations.title" />
)

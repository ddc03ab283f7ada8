// Stand-in until H8
import type { ServerKey } from "../../client/connection.ts"
import { PageNotBuilt } from "./stand-in.tsx"

export const CorvanePermissions = (_props: {
  server: ServerKey
  directory: string | undefined
  sessionID: string | undefined
}) => <PageNotBuilt title="corvane.settings.permissions" />

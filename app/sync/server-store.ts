import type { Config } from "../../contract/config.ts"
import type { Paths } from "../../contract/operations/instance.ts"
import type { Project } from "../../contract/project.ts"
import type { PageProviderList } from "./records.ts"

export interface ServerStore {
  /** The first load has ended. */
  readonly ready: boolean
  /** In the order of their ids. */
  project: Project[]
  readonly path: Paths
  readonly provider: PageProviderList
  readonly config: Config
  /** While a change of the configuration is under way. */
  readonly reload: "pending" | undefined
}

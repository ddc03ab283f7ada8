import type { Services } from "./services.ts"

/** Packs the logs of shell and server into an archive and gives its path. */
export const exportDebugLogs = async (_services: Services): Promise<string> => {
  throw new Error("exportDebugLogs isn't built yet: it comes with D5")
}

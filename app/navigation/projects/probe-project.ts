import type { ServerContext } from "../../sync/global.ts"

/** Finds out which of the server's projects a folder belongs to. An empty folder gets a repository first. */
export const probeProject = async ({ sdk, sync }: ServerContext, directory: string): Promise<void> => {
  const location = { directory }
  const { data: entries } = await sdk.api.file.list({ path: ".", location })
  const made = entries.length ? undefined : await sdk.api.project.initGit({ location })
  const { id } = made ?? (await sdk.api.project.current({ location }))
  const [, setStore] = sync.child(directory, { bootstrap: false })
  setStore("project", id)
}

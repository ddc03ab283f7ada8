// npm run gallery: the kit's components in a browser, reloaded when their code changes.
import { resolve } from "node:path"
import { build, createServer, preview, type InlineConfig } from "vite"
import { page } from "../../vite.config.ts"

const project = resolve(import.meta.dirname, "../..")
const config = (cache: string): InlineConfig => ({
  ...page(),
  configFile: false,
  root: resolve(project, "testkit/gallery"),
  publicDir: resolve(project, "app/public"),
  cacheDir: resolve(project, "node_modules/.vite", cache),
})

interface RunningGallery {
  url: string
  close: () => Promise<void>
}

/** Two that run at once need caches of their own: each moves its files while the other one serves them. */
export const startGallery = async (cache = "gallery"): Promise<RunningGallery> => {
  const server = await createServer({ ...config(cache), server: { host: "127.0.0.1", fs: { allow: [project] } } })
  await server.listen()
  return { url: server.resolvedUrls!.local[0]!, close: () => server.close() }
}

/** The gallery as users would get it: built, from plain files. */
export const startBuiltGallery = async (): Promise<RunningGallery> => {
  const outDir = resolve(project, "dist/gallery-page")
  await build({ ...config("built"), logLevel: "error", build: { ...page().build, outDir, emptyOutDir: true } })
  const server = await preview({ ...config("built"), build: { outDir }, preview: { host: "127.0.0.1" } })
  return { url: server.resolvedUrls!.local[0]!, close: () => server.close() }
}

if (import.meta.main) console.log(`The gallery is at ${(await startGallery()).url}`)

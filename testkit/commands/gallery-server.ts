// npm run gallery: the kit's components in a browser, reloaded when their code changes.
import { resolve } from "node:path"
import type { Browser } from "playwright"
import { build, createServer, preview, type InlineConfig } from "vite"
import { page } from "../../vite.config.ts"
import { launchChromium } from "../drivers/chromium.ts"

const project = resolve(import.meta.dirname, "../..")
const config: InlineConfig = {
  ...page(),
  configFile: false,
  root: resolve(project, "testkit/gallery"),
  publicDir: resolve(project, "app/public"),
  cacheDir: resolve(project, "node_modules/.vite/gallery"),
}

export interface RunningGallery {
  url: string
  /** One for all that is done with the gallery: to start it takes longer than most of that. */
  browser: Browser
  close: () => Promise<void>
}

const outDir = resolve(project, "dist/gallery-page")
const buildGallery = () =>
  build({
    ...config,
    logLevel: "error",
    build: {
      ...page().build,
      outDir,
      emptyOutDir: true,
      rolldownOptions: {
        ...page().build!.rolldownOptions,
        output: {
          // by their names the check of the languages sees which have been loaded
          chunkFileNames: ({ facadeModuleId }) =>
            `${/\bdictionaries\/(?:ui\/)?\w+(?=\.ts$)/.exec(facadeModuleId ?? "")?.[0] ?? "assets/[name]-[hash]"}.js`,
        },
      },
    },
  })

/** The gallery as users would get it, from plain files, and a browser without a window that looks at it. */
export const startBuiltGallery = async (): Promise<RunningGallery> => {
  await buildGallery()
  const server = await preview({ ...config, build: { outDir }, preview: { host: "127.0.0.1" } })
  const browser = await launchChromium()
  const close = async () => {
    await browser.close()
    await server.close()
  }
  return { url: server.resolvedUrls!.local[0]!, browser, close }
}

if (import.meta.main) {
  const server = await createServer({ ...config, server: { host: "127.0.0.1", fs: { allow: [project] } } })
  await server.listen()
  console.log(`The gallery is at ${server.resolvedUrls!.local[0]}`)
}

// npm run gallery: the kit's components in a browser, reloaded when their code changes.
import { resolve } from "node:path"
import { createServer, type ViteDevServer } from "vite"
import { page } from "../vite.config.ts"

export const startGallery = async (): Promise<{ server: ViteDevServer; url: string }> => {
  const root = resolve(import.meta.dirname, "gallery")
  const server = await createServer({
    ...page(),
    configFile: false,
    root,
    cacheDir: resolve(root, "../../node_modules/.vite/gallery"),
    server: { host: "127.0.0.1", fs: { allow: [resolve(root, "../..")] } },
  })
  await server.listen()
  return { server, url: server.resolvedUrls!.local[0]! }
}

if (import.meta.main) console.log(`The gallery is at ${(await startGallery()).url}`)

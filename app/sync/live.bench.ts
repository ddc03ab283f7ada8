// A server with 40 projects and 3,000 sessions: how long a page takes until it shows them, and what it asks for.
import { mkdirSync, mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import type { Page } from "playwright"
import { launchBrowser, openOwnPage } from "../../testkit/drivers/serve-page.ts"
import { startServerProcess } from "../../testkit/drivers/server-process.ts"
import { git } from "../../testkit/fixtures/repository.ts"

const folder = mkdtempSync(join(tmpdir(), "live-bench-"))
const server = await startServerProcess()
const browser = await launchBrowser()
try {
  const directories = Array.from({ length: 40 }, (_, index) => join(folder, `project-${index}`))
  for (const directory of directories) {
    mkdirSync(directory)
    git(directory, "init", "--quiet")
    git(directory, "commit", "--quiet", "--allow-empty", `--message=${directory}`)
    const client = server.client({ directory })
    for (let number = 1; number <= 75; number++) await client.session.create({ title: `Session ${number}` })
  }
  const [directory] = directories as [string]
  const sessions = (page: Page) => page.waitForSelector("li[data-session]")
  for (const what of ["cold", "again", "again"]) {
    const requests: string[] = []
    const page = await openOwnPage(browser, "live", join(folder, "page"), async (page) => {
      const http = { url: server.url, password: server.password }
      const start = { server: { type: "sidecar", variant: "base", http }, folders: [{ server: "sidecar", directory }] }
      await page.addInitScript(`globalThis.start = ${JSON.stringify(start)}`)
      page.on("request", (request) => request.url().startsWith(server.url) && requests.push(request.url()))
    })
    await sessions(page)
    const shown = await page.evaluate("performance.now()")
    console.log(`page load to the session list, ${what}: ${Math.round(Number(shown))} ms, ${requests.length} requests`)

    const other = directories.at(-1)
    const opened = performance.now()
    await page.evaluate(`probe.setFolders([${JSON.stringify({ server: "sidecar", directory: other })}])`)
    await page.waitForSelector(`[data-directory="${other}"][data-status=complete]`)
    console.log(`one folder opened to "complete", ${what}: ${Math.round(performance.now() - opened)} ms`)
    await page.close()
  }
} finally {
  await browser.close()
  await server.stop()
  rmSync(folder, { recursive: true, force: true })
}

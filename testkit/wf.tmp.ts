import { mkdirSync, mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { git } from "/tmp/w/e5/testkit/repository.ts"
import { launchBrowser, openOwnPage } from "/tmp/w/e5/testkit/serve-page.ts"
import { startServerProcess } from "/tmp/w/e5/testkit/server-process.ts"
const folder = mkdtempSync(join(tmpdir(), "wf-"))
const server = await startServerProcess()
const browser = await launchBrowser()
const directory = join(folder, "p")
mkdirSync(directory)
git(directory, "init", "--quiet")
git(directory, "commit", "--quiet", "--allow-empty", "--message=x")
for (let i = 0; i < 75; i++) await server.client({ directory }).session.create({ title: `S${i}` })
for (let n = 0; n < 2; n++) {
  const page = await openOwnPage(browser, "live", join(folder, "page"), async (page) => {
    const http = { url: server.url, password: server.password }
    await page.addInitScript(
      `new PerformanceObserver(l => l.getEntries().forEach(e => (globalThis.long ??= []).push([Math.round(e.startTime), Math.round(e.duration)]))).observe({type:"longtask",buffered:true}); new MutationObserver(() => { if (!globalThis.first && document.querySelector("li[data-session]")) globalThis.first = performance.now(); if (!globalThis.main && document.querySelector("main")) globalThis.main = performance.now() }).observe(document, {subtree:true, childList:true}); globalThis.start = ${JSON.stringify({ server: { type: "sidecar", variant: "base", http }, folders: [{ server: "sidecar", directory }] })}`,
    )
  })
  await page.waitForSelector("li[data-session]")
  const shown = await page.evaluate("performance.now()")
  await new Promise((r) => setTimeout(r, 2000))
  const entries: any = await page.evaluate(
    `performance.getEntriesByType("resource").map(e => [Math.round(e.startTime), Math.round(e.requestStart), Math.round(e.responseEnd), e.name.slice(0,90)])`,
  )
  console.log("shown", shown, await page.evaluate("[first, main, JSON.stringify(globalThis.long)].join(' | ')"))
  for (const e of entries) console.log(e.join("\t"))
  await page.close()
}
await browser.close()
await server.stop()
rmSync(folder, { recursive: true, force: true })

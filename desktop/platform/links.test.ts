import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { delimiter, join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import { registerLinks } from "./links.ts"

test.runIf(process.platform === "linux").each([
  ["corvane", (path: string) => path],
  ["мои 100%", (path: string) => `"${path.replace("%", "%%")}"`],
])("of the path to %s only what needs quotes has them", async (name, written) => {
  const folder = mkdtempSync(join(tmpdir(), "corvane-links-"))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const root = join(folder, name)
  mkdirSync(root)
  writeFileSync(join(folder, "xdg-mime"), "#!/bin/sh\n", { mode: 0o755 })
  vi.stubEnv("PATH", [folder, process.env.PATH].join(delimiter))
  vi.stubEnv("XDG_DATA_HOME", folder)
  const given = { name: "Corvane", id: "corvane", version: "", packaged: true, userData: folder, headless: true }
  await registerLinks({ ...given, resources: join(root, "resources"), linkScheme: "corvane", arguments: [] })
  const entry = readFileSync(join(folder, "applications/corvane.desktop"), "utf8")
  expect(entry).toContain(`\nExec=${written(join(root, "corvane"))} %u\n`)
})

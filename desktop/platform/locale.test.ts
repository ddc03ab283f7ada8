import { spawnSync } from "node:child_process"
import { expect, onTestFinished, test, vi } from "vitest"
import { desktopEnvironment } from "./locale.ts"

test.runIf(process.platform === "linux")(
  "browser and dialogs read letters beyond ASCII, whatever the user's locale",
  async () => {
    onTestFinished(() => void vi.unstubAllEnvs())
    const [none, missing] = ["", "xx_XX.UTF-8"]
    for (const [LC_ALL, LANG, LC_TIME, language] of [
      [none, "C.UTF-8", none, undefined],
      [none, none, none, ""],
      [none, missing, none, missing],
      [missing, "C.UTF-8", none, missing],
      [none, "C.UTF-8", missing, "C.UTF-8"],
    ]) {
      for (const [name, value] of Object.entries({ LC_ALL, LANG, LC_TIME, LC_CTYPE: none, LANGUAGE: undefined }))
        vi.stubEnv(name, value)
      const env = await desktopEnvironment()
      const { stdout, stderr } = spawnSync("locale", ["charmap"], { env, encoding: "utf8" })
      expect([stdout, stderr, env["LANGUAGE"]]).toEqual(["UTF-8\n", "", language])
    }
  },
)

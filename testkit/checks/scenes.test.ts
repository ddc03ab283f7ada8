import { execFile } from "node:child_process"
import { promisify } from "node:util"
import { expect, test } from "vitest"

// each scene asserts what it shows, in a process of its own
test.for([["dispose", "5"], ["instances", "5"], ["leave", "10"], ["patch"], ["processes"]])(
  "the scene %s holds",
  async ([name, ...args]) => {
    const drive = ["testkit/commands/drive.ts", `testkit/scenes/${name}.ts`, ...args]
    const { stdout } = await promisify(execFile)(process.execPath, drive, { maxBuffer: Infinity })
    expect(JSON.parse(stdout.trimEnd().split("\n").at(-1)!)).toHaveProperty("result")
  },
)

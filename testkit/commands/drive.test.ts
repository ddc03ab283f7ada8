import { spawn, type ChildProcess } from "node:child_process"
import { once } from "node:events"
import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { DatabaseSync } from "node:sqlite"
import { text } from "node:stream/consumers"
import { expect, onTestFinished, test } from "vitest"

const drive = (...args: string[]) =>
  spawn(process.execPath, [join(import.meta.dirname, "drive.ts"), ...args], { stdio: ["ignore", "pipe", "inherit"] })
const lines = async (child: ChildProcess) =>
  (await text(child.stdout!)).split("\n").flatMap((line) => (line ? [JSON.parse(line)] : []))

test("runs one operation and says what is wrong with a call", async () => {
  const runs = [["Installation.method"], ["Instalation.method"], ["Installation.upgrade", '"a"', "{"]]
  const [result, service, json] = await Promise.all(runs.map((args) => lines(drive(...args))))
  expect(result).toEqual([{ result: "unknown" }])
  expect(service![0].error.message).toMatch(/^Unknown service Instalation\. There are: .*\bInstallation\b/)
  expect(json![0].error.message).toMatch(/^Argument 2 is not JSON, see character 2/)
})

test("two processes append to one history; when one is killed, the other goes on without a gap", async () => {
  const home = mkdtempSync(join(tmpdir(), "two-"))
  const append = (count: number) => drive("testkit/scenes/append.ts", `${count}`, "--home", home)
  const [stays, killed] = [append(300), append(1_000_000)]
  onTestFinished(() => void killed.kill("SIGKILL"))
  killed.stdout.on("data", () => {})
  const [result] = await Promise.all([lines(stays), once(killed.stdout, "data")])
  killed.kill("SIGKILL")
  await once(killed, "exit")
  expect(result.at(-1)).toEqual({ result: 300 })
  expect((await lines(append(1))).at(-1)).toEqual({ result: 1 })
  const file = new DatabaseSync(join(home, "data", "corvane", "kestrune-dev.db"))
  const [row] = file.prepare("select count(*) as n, max(seq) as last, count(distinct seq) as d from event").all()
  file.close()
  expect(row!.n).toBeGreaterThan(301)
  expect({ ...row }).toEqual({ n: row!.n, last: Number(row!.n) - 1, d: row!.n })
})

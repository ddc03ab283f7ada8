import { expect, onTestFinished, test } from "vitest"
import { fakePlatform } from "../../testkit/fakes/platform.ts"
import { settings } from "../settings.ts"
import { createLocalServer } from "./local-server.ts"
import { createServices } from "./services.ts"

test.each([
  [0, "disk I/O error"],
  [Infinity, "There is no room left on the disk"],
])("with at least %s bytes needed, a server that can't start says: %s", async (diskLeast, sentence) => {
  const before = settings.diskLeast
  onTestFinished(() => void (settings.diskLeast = before))
  settings.diskLeast = diskLeast
  const fake = fakePlatform()
  const server = createLocalServer(await createServices(fake.platform))
  onTestFinished(() => server.killSidecar())
  const started = server.start()
  await expect.poll(() => fake.utilities.length).toBe(1)
  fake.utilities[0]!.emit("message", { type: "error", error: { message: "disk I/O error" } })
  await expect(started).rejects.toThrow(sentence)
})

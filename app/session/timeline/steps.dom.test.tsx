import { afterEach, expect, it, vi } from "vitest"
import type { SessionID } from "../../../contract/identifier.ts"
import { editor, info, leave, open, working } from "../../../testkit/drivers/session-page.tsx"
import { conversation, text, tool } from "../../../testkit/fixtures/history.ts"

afterEach(leave)

it("leaves the steps of the last turn folded when the user sends the next prompt", async () => {
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Run.")), {}, tool("edit"), tool("bash"))
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  rest()
  await open(server)
  const steps = await vi.waitUntil(() => document.querySelector("[data-component=activity-block] button"))
  const { write } = await editor()
  write("Again.")
  await vi.waitUntil(() => sent.length)
  expect(steps.getAttribute("aria-expanded")).toBe("false")
})

import { afterAll, expect, test } from "vitest"
import { say, startAgent } from "../../../testkit/drivers/agent.ts"
import { files, modelHabits } from "../../../testkit/fakes/service-habits.ts"
import { until } from "../../../testkit/drivers/until.ts"
import { writeFiles } from "../../../testkit/fixtures/repository.ts"
import { estimate } from "./context-size.ts"

const agent = await startAgent()
afterAll(agent.stop)

test.each(Object.entries(modelHabits))("%s", async (_, { limit, refuses, answers, ends, asks, gets, within }) => {
  const { client, sessionID, directory, requests, events } = await agent.open({
    ...(limit && { limit }),
    answer: (request) => {
      if (requests.length > within) return { status: 400, body: { error: { message: "It goes on for ever" } } }
      const input = estimate(JSON.stringify(request))
      if (refuses && input > refuses[0]) return refuses[1]
      if (JSON.stringify(request).includes("Summarize the conversation above")) return say("Summary")
      return { steps: answers(request), usage: { input }, ...ends }
    },
  })
  const text = "A line that is as long as most lines of a text are.\n".repeat(1000)
  writeFiles(directory, Object.fromEntries(files.map((file) => [file, `The beginning of ${file}\n${text}`])))
  const turn = client.session.prompt({ sessionID, parts: [{ type: "text", text: "Read all files" }] })
  if (asks) {
    await until(() => events("permission.asked").length > 0)
    const [{ id, permission }] = events("permission.asked")
    expect(permission).toBe(asks)
    await client.permission.reply({ requestID: id, reply: "reject" })
  }
  const { data } = await turn
  expect(JSON.stringify([data.info, data.parts])).toContain(gets)
  expect(requests.length).toBeLessThanOrEqual(within)
})

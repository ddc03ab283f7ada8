import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { expect, test } from "vitest"
import { getModalModels } from "./modal-models.ts"

test("Modal's listing gives models with their prices and efforts", async () => {
  const data = [
    {
      id: "m",
      pricing: { prompt: "0.0000003" },
      input_modalities: ["text", "image"],
      reasoning_options: [{ values: ["low", null] }],
    },
  ]
  const listing = createServer((_, response) => response.end(JSON.stringify({ data })))
  await once(listing.listen(0, "127.0.0.1"), "listening")
  const models = await getModalModels(
    `http://127.0.0.1:${(listing.address() as AddressInfo).port}/`,
    "token",
    {},
  ).finally(() => listing.close())
  expect(models.m).toMatchObject({
    cost: { input: 0.3, output: 0 },
    capabilities: { attachment: true, toolcall: true },
    variants: { low: {}, none: { reasoningEffort: "none" } },
  })
})

// Takes its time before every prompt: ["./slow.ts", { "milliseconds": 2000 }]
import { setTimeout } from "node:timers/promises"

export default {
  id: "slow",
  server: async (_input: unknown, { milliseconds }: { milliseconds: number }) => ({
    "chat.message": () => setTimeout(milliseconds),
  }),
}

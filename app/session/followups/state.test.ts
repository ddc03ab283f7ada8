import { expect, test } from "vitest"
import { queueState } from "./state.ts"

const queue = { ids: ["a", "b"], paused: undefined, failed: undefined }
const free = { isSending: false, isWorking: false, mayLeave: true }

test.each([
  [{ ids: [] }, {}, "empty"],
  [{}, {}, "ready"],
  [{ paused: false, failed: "b" }, {}, "ready"],
  [{}, { isWorking: true }, "waiting"],
  [{}, { mayLeave: false }, "waiting"],
  [{ paused: true, failed: "a" }, {}, "paused"],
  [{ failed: "a" }, { isWorking: true }, "failed"],
  [{ paused: true }, { isSending: true }, "sending"],
  [{ editing: "a" }, {}, "editing"],
  [{ editing: "b" }, {}, "ready"],
])("a queue with %o and around it %o is %s", (own, around, state) =>
  expect(queueState({ ...queue, ...own }, { ...free, ...around })).toBe(state),
)

import { expect, test } from "vitest"
import { computeCardPosition } from "./geometry.ts"

test.each([
  ["to the right, inside the window", { left: 4, top: 100, width: 200, height: 40 }, { left: 220, top: 16 }],
  ["to the left", { left: 1000, top: 400, width: 200, height: 40 }, { left: 612, top: 290 }],
  ["above", { left: 100, top: 600, width: 1100, height: 100 }, { left: 464, top: 324 }],
  ["below", { left: 100, top: 50, width: 1100, height: 100 }, { left: 464, top: 166 }],
  ["lower, where it has to", { left: 100, top: 286, width: 1100, height: 400 }, { left: 464, top: 16, height: 254 }],
  ["over a target that leaves no room", { left: 4, top: 4, width: 1272, height: 792 }, { left: 454, top: 16 }],
])("the card stands %s", (_, target, position) =>
  expect(computeCardPosition(target, { width: 372, height: 260 }, { width: 1280, height: 800 })).toEqual(position),
)

import { expect, test } from "vitest"
import { placeAfter, type Place } from "./place.ts"

const places: Place[] = [{ at: "end" }, { at: "answer" }, { at: "message", id: "m" }, { at: "elsewhere" }]
const nameOf = (place: Place) => (place.at === "message" ? place.id : place.at)

// from: the end, an answer, the message "m", elsewhere
test.each([
  [{ type: "gone-to", id: "n" }, "n n n n"],
  [{ type: "gone-to", id: undefined }, "end end end end"],
  [{ type: "leaving", isScrollable: true }, "elsewhere elsewhere elsewhere elsewhere"],
  [{ type: "leaving", isScrollable: false }, "end answer m elsewhere"],
  [{ type: "scrolled", isUpward: true, isAtEnd: false }, "elsewhere elsewhere elsewhere elsewhere"],
  [{ type: "scrolled", isUpward: true, isAtEnd: true }, "end elsewhere elsewhere elsewhere"],
  [{ type: "scrolled", isUpward: false, isAtEnd: false }, "end elsewhere elsewhere elsewhere"],
  [{ type: "scrolled", isUpward: false, isAtEnd: true }, "end end end end"],
  [{ type: "selected" }, "elsewhere answer m elsewhere"],
  [{ type: "resized", isScrollable: false }, "end end m end"],
  [{ type: "resized", isScrollable: true }, "end answer m elsewhere"],
  [{ type: "unfolded" }, "elsewhere answer m elsewhere"],
  [{ type: "folded", isAtEnd: true }, "end end m end"],
  [{ type: "folded", isAtEnd: false }, "end answer m elsewhere"],
  [{ type: "turn-ended" }, "answer answer m elsewhere"],
  [{ type: "prompt-came" }, "end end elsewhere elsewhere"],
] as const)("after %o the reader stands at: %s", (what, after) =>
  expect(places.map((place) => nameOf(placeAfter(place, what))).join(" ")).toBe(after),
)

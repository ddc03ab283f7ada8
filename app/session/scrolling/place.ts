/** Where the reader stands in a conversation. */
export type Place =
  /** The view follows what comes. */
  | { readonly at: "end" }
  /** The turn that he has followed is over: its answer stays where he reads it, and the next turn is followed again. */
  | { readonly at: "answer" }
  /** He has gone to this message, and not moved since. */
  | { readonly at: "message"; readonly id: string }
  /** Where he has scrolled to, selected something or unfolded it. */
  | { readonly at: "elsewhere" }

export type Happening =
  | { readonly type: "gone-to"; readonly id: string | undefined }
  /** `isScrollable` is false while the whole conversation is in view: there is no end to leave. */
  | { readonly type: "leaving" | "resized"; readonly isScrollable: boolean }
  | { readonly type: "scrolled"; readonly isUpward: boolean; readonly isAtEnd: boolean }
  | { readonly type: "selected" | "unfolded" | "turn-ended" | "prompt-came" }
  | { readonly type: "folded"; readonly isAtEnd: boolean }

export const END: Place = { at: "end" }
const ANSWER: Place = { at: "answer" }
const ELSEWHERE: Place = { at: "elsewhere" }

/** Where he stands then. The same place when nothing has changed. */
export const placeAfter = (place: Place, what: Happening): Place => {
  const isFollowing = place.at === "end"
  switch (what.type) {
    case "gone-to":
      return what.id === undefined ? END : { at: "message", id: what.id }
    case "leaving":
      return what.isScrollable ? ELSEWHERE : place
    case "scrolled":
      if (what.isAtEnd && !what.isUpward) return END
      // an answer that grows puts the end further off, and the first pixels of a glide upward still lie near it
      return isFollowing && !(what.isUpward && !what.isAtEnd) ? place : ELSEWHERE
    case "selected":
    case "unfolded":
      return isFollowing ? ELSEWHERE : place
    case "folded":
      return what.isAtEnd && place.at !== "message" ? END : place
    case "resized":
      return what.isScrollable || place.at === "message" ? place : END
    case "turn-ended":
      return isFollowing ? ANSWER : place
    case "prompt-came":
      return { end: END, answer: END, message: ELSEWHERE, elsewhere: place }[place.at]
  }
}

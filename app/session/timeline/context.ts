// What the cards inside a timeline share with it.
import { createContext, useContext } from "solid-js"
import type { Part, ToolPart, ToolState } from "../../../contract/message.ts"
import type { ResolveFileReference } from "../../markdown/decorate.ts"
import { useData } from "../../state/data.ts"
import { isBusy, metadataOf } from "./rows/tool-call.ts"

export interface Cards {
  /** What the user has chosen, by a part's id or a group's key. It outlasts the rows, which go when they scroll away. */
  toolOpen(key: string): boolean | undefined
  setToolOpen(key: string, open: boolean): void
  /** Nobody works on the session: what hasn't ended there never will. */
  isOver(sessionID: string): boolean
  readonly resolveFileReference: ResolveFileReference
}

export const CardsContext = createContext<Cards>()

export const useCards = (): Cards => {
  const cards = useContext(CardsContext)
  if (!cards) throw new Error("A card must be used within a timeline")
  return cards
}

/** Gives a call's state. One that has died with its server reads as the server will close it. */
export const useToolState = () => {
  const { isOver } = useCards()
  return ({ state, sessionID }: ToolPart): ToolState => {
    if (!isBusy(state.status) || !isOver(sessionID)) return state
    const metadata = { ...metadataOf(state), interrupted: true }
    return {
      status: "error",
      input: state.input,
      error: "Tool execution aborted",
      metadata,
      time: { start: 0, end: 0 },
    }
  }
}

const noParts: ReadonlyArray<Part> = []

export const useParts = () => {
  const data = useData()
  return {
    partsOf: (messageID: string): ReadonlyArray<Part> => data.store.part[messageID] ?? noParts,
    /** With all that has streamed in so far. */
    readPartText: (part: { id: string; text: string }) =>
      (data.store.part_text_accum_delta[part.id] ?? part.text).trim(),
  }
}

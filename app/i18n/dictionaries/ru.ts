// The application's Russian texts, a file for each room, as in en.ts.
import { dict as base } from "./ru/base.ts"
import { dict as state } from "./ru/state.ts"

export const dict = {
  ...base,
  ...state,
}

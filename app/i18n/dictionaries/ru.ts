// The application's Russian texts, a file for each room, as in en.ts.
import { dict as base } from "./ru/base.ts"

export const dict = {
  ...base,
}

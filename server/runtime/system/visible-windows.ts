import type { CLibrary } from "./c-library.ts"

const mostWindows = 10_000

/** The processes that have a visible window. Takes Windows' "user32.dll". */
export const ownersOfWindows = ({ call }: CLibrary): ReadonlySet<number> => {
  const found = new Set<number>()
  const owner = Buffer.alloc(4)
  let window = 0
  // a window that comes to the front in the meantime changes the order, and could lead in a circle
  for (let count = 0; count < mostWindows && (window = call("FindWindowExW", 0, window, 0, 0)); count++) {
    if (!call("IsWindowVisible", window)) continue
    call("GetWindowThreadProcessId", window, owner)
    found.add(owner.readUInt32LE())
  }
  return found
}

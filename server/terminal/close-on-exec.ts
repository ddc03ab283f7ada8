// Whoever holds a terminal's master descriptor reads what it shows and types into it. On Linux the terminal library
// opens it so that every later child of the server would inherit it, and Node has no call that changes this. On macOS
// Node and the library close all other descriptors for a child, and Windows has none.
import { loadCLibrary } from "../runtime/system/c-library.ts"

const F_SETFD = 2
const FD_CLOEXEC = 1

/** Gives the function that keeps a descriptor from every program that is started afterwards. */
export const loadCloseOnExec = async (): Promise<(descriptor: number) => void> => {
  const { call } = await loadCLibrary()
  return (descriptor) => {
    if (call("fcntl", descriptor, F_SETFD, FD_CLOEXEC) !== 0)
      throw new Error("The terminal could not be kept from other programs")
  }
}

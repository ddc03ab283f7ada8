// Whoever holds a terminal's master descriptor reads what it shows and types into it. On Linux the terminal library
// opens it so that every later child of the server would inherit it, and Node has no call that changes this. On macOS
// Node and the library close all other descriptors for a child, and Windows has none.

const F_SETFD = 2
const FD_CLOEXEC = 1

/** Gives the function that keeps a descriptor from every program that is started afterwards. */
export const loadCloseOnExec = async (): Promise<(descriptor: number) => void> => {
  // the package tells glibc from musl by a report, which would look up the name of every open socket's peer
  Object.assign(process.report, { excludeNetwork: true })
  const { DataType, load, open } = await import("ffi-rs")
  open({ library: "own", path: "" })
  return (descriptor) => {
    const result = load({
      library: "own",
      funcName: "fcntl",
      retType: DataType.I32,
      paramsType: [DataType.I32, DataType.I32, DataType.I32],
      paramsValue: [descriptor, F_SETFD, FD_CLOEXEC],
    })
    if (result !== 0) throw new Error("The terminal could not be kept from other programs")
  }
}

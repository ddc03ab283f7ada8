/**
 * One read at a time for each key; who asks meanwhile gets the running one. Who knows of a change asks with `again`:
 * the running read may have been answered before it, so one more follows.
 */
export const createSharedReads = (read: (key: string) => Promise<void>) => {
  const running = new Map<string, Promise<void>>()
  const outdated = new Set<string>()
  const run = async (key: string) => {
    try {
      do await read(key)
      while (outdated.delete(key))
    } finally {
      running.delete(key)
    }
  }
  return (key: string, again = false): Promise<void> => {
    if (!running.has(key)) running.set(key, run(key))
    else if (again) outdated.add(key)
    return running.get(key)!
  }
}

const waits = [10, 20, 40, 80, 160, 320, 640]

/**
 * Renames or removes a file that somebody else may have open: on Windows a scanner, an indexer or an editor keeps others
 * from it for a moment. Elsewhere the same errors stay.
 */
export const whenFree = async <T>(platform: string, change: () => Promise<T>): Promise<T> => {
  for (const wait of platform === "win32" ? waits : [])
    try {
      return await change()
    } catch (error) {
      if (!["EPERM", "EACCES", "EBUSY"].includes((error as { code?: string }).code ?? "")) throw error
      await new Promise((resolve) => setTimeout(resolve, wait))
    }
  return change()
}

const waits = [10, 20, 40, 80, 160, 320, 640]

/**
 * Reads, renames or removes a file that others use too: on Windows a scanner, an editor or one that replaces it keeps
 * everybody else from it for a moment. Elsewhere the same errors stay.
 */
export const whenFree = async <T>(platform: string, work: () => Promise<T>): Promise<T> => {
  for (const wait of platform === "win32" ? waits : [])
    try {
      return await work()
    } catch (error) {
      if (!["EPERM", "EACCES", "EBUSY"].includes((error as { code?: string }).code ?? "")) throw error
      await new Promise((resolve) => setTimeout(resolve, wait))
    }
  return work()
}

const lastOfOldLayout = "1.17.19"

/** Negative when `a` is older than `b`. What follows the three numbers doesn't count; without them there is no answer. */
export const compareVersions = (a: string, b: string): number | undefined => {
  const [one, two] = [a, b].map((text) =>
    /^v?(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/is.exec(text.trim())?.slice(1).map(Number),
  )
  if (!one || !two) return undefined
  return one.map((number, index) => number - two[index]!).find((difference) => difference !== 0) ?? 0
}

const isNewer = (a: string, b: string) => (compareVersions(a, b) ?? 0) > 0

export const isAppUpgrade = (previous: string | undefined, current: string | undefined): boolean =>
  Boolean(previous && current && isNewer(current, previous))

/** The first start of a version with the new layout after one without it, or after none. */
export const shouldEnableNewLayout = (previous: string | undefined, current: string | undefined): boolean => {
  if (!current || !isNewer(current, lastOfOldLayout)) return false
  if (!previous) return true
  return isAppUpgrade(previous, current) && !isNewer(previous, lastOfOldLayout)
}

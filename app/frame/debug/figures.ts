// How the debug bar writes and judges its figures.

/** How far back the figures look, in milliseconds. */
export const span = 5000

const known = (n: number | undefined): n is number => n !== undefined && !Number.isNaN(n)

export const ms = (n?: number, digits = 0): string | undefined => (known(n) ? `${n.toFixed(digits)}ms` : undefined)

export const time = (n?: number): string | undefined => (known(n) ? String(Math.round(n)) : undefined)

export const mb = (bytes?: number): string | undefined => {
  if (!known(bytes)) return undefined
  const size = bytes / 1024 / 1024
  return `${size.toFixed(size >= 1024 ? 0 : 1)}MB`
}

/** Whether a figure lies above its limit; with `low`, below it. */
export const bad = (n: number | undefined, limit: number, low = false): boolean =>
  known(n) && (low ? n < limit : n > limit)

export const session = (path: string): boolean => path.includes("/session")

export type Options = Readonly<Record<string, unknown>>

/** Plain objects only: functions, lists and instances are values. */
const isPlain = (value: unknown): value is Options => {
  if (typeof value !== "object" || value === null) return false
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

/** Lays `over` on `base`, record by record. What `over` leaves undefined stays. */
export const mergeDeep = (base: unknown, over: unknown): Options => merge(base ?? {}, over) as Options

const merge = (base: unknown, over: unknown): unknown => {
  if (over === undefined) return base
  if (!isPlain(base) || !isPlain(over)) return over
  const merged = Object.entries(over).map(([key, value]) => [
    key,
    Object.hasOwn(base, key) ? merge(base[key], value) : value,
  ])
  return { ...base, ...Object.fromEntries(merged) }
}

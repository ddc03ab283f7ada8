export interface ClassProps {
  class?: string | undefined
  classList?: Record<string, boolean | undefined> | undefined
}

/** The caller's `class` among its `classList`: Solid lets one of the two overwrite the other. */
export const classesOf = (from: ClassProps): Record<string, boolean | undefined> =>
  from.class ? { ...from.classList, [from.class]: true } : (from.classList ?? {})

/** What the action gives, or `otherwise` where it throws. */
export const attempt = <Value, Other = undefined>(action: () => Value, otherwise?: Other): Value | Other => {
  try {
    return action()
  } catch {
    return otherwise as Other
  }
}

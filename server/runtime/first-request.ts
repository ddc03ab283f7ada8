// The end of the start: the server's first request to a model.
const tasks = new Set<() => void>()

/** Done once, while that request is on its way. */
export const afterFirstRequest = (task: () => void): void => void tasks.add(task)

export const requestLeaves = (): void => {
  for (const task of tasks) setImmediate(task)
  tasks.clear()
}

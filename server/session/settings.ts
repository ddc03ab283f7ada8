/** Limits, time-outs and sizes of this room. */
export const settings = {
  /** Sessions that a list holds when the caller doesn't say. */
  sessionsListed: 100,
  /** Messages that are read at once while a whole history is gone through. */
  messagesRead: 50,
  /** Messages that a fork copies in one transaction; other writers wait for it. */
  messagesCopied: 100,
}

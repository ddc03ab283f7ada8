/** How long the server may take to tell the credits, in milliseconds. */
export const creditsTimeout = 10_000
/** An older balance is asked for again when somebody looks at it, in milliseconds. */
export const creditsFresh = 15_000
/** How long the account's id says that it was copied, in milliseconds. */
export const accountCopiedTime = 1600

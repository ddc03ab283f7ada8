/** Sessions that a prompt can address at once. */
export const maxProjectPeers = 50
/** Characters that a hand-off carries, and the newest messages in which it looks for the last answer. */
export const maxContextLength = 8000
export const handoffMessages = 24
export const maxFolderName = 72
/** Sessions that the home page lists, and that are kept of each directory. */
export const HOME_SESSION_LIMIT = 64
/** How long a loaded list of sessions serves, in milliseconds. */
export const sessionIndexFreshFor = 30_000
/** The newest sessions whose answers are rendered ahead. */
export const prefetchedSessions = 2
export const HISTORY_REFRESH_MS = 8000
export const REMEMBERED_MODELS = 3
/** So many sessions at a time are drawn for the choice of one. */
export const handoffBatch = 60

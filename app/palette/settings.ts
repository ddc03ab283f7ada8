/** Commands, and as many open files, that an empty search lists. */
export const ENTRY_LIMIT = 5
/** Sessions are searched after so long a pause in typing, and at most so many are fetched. */
export const SESSION_SEARCH_DELAY_MS = 100
export const SESSION_SEARCH_LIMIT = 50

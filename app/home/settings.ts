/** Sessions that the home page lists, and that are kept of each directory. */
export const HOME_SESSION_LIMIT = 64
/** How long a loaded list of sessions serves, in milliseconds. */
export const sessionIndexFreshFor = 30_000
/** The newest sessions whose answers are rendered ahead. */
export const prefetchedSessions = 2
export const maxSearchResults = 50
/** Whether the rows of the home page have a button that archives. */
export const SHOW_HOME_SESSION_ARCHIVE: boolean = false

/** Where the groups' headers stick until one has been measured, in pixels. */
export const HOME_SESSION_HEADER_STICKY_TOP = 12
export const HOME_SESSION_HEADER_TEXT_HEIGHT = 16
export const HOME_SESSION_HEADER_FADE_DISTANCE = 16

/** Whether the new-session page offers to run a session in a worktree. */
export const workspaceBarEnabled: boolean = false

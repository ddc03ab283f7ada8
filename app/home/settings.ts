export const maxSearchResults = 50
/** Whether the rows of the home page have a button that archives. */
export const SHOW_HOME_SESSION_ARCHIVE: boolean = false

/** Where the groups' headers stick until one has been measured, in pixels. */
export const HOME_SESSION_HEADER_STICKY_TOP = 12
export const HOME_SESSION_HEADER_TEXT_HEIGHT = 16
export const HOME_SESSION_HEADER_FADE_DISTANCE = 16

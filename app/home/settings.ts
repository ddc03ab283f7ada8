export const maxSearchResults = 50
/** Whether the rows of the home page have a button that archives. */
export const SHOW_HOME_SESSION_ARCHIVE: boolean = false

/** Where the groups' headers stick until one has been measured, in pixels. */
export const HOME_SESSION_HEADER_STICKY_TOP = 12
/** The height of a header's title, in pixels. A stuck title has faded out when the next header reaches it. */
export const HOME_SESSION_HEADER_TEXT_HEIGHT = 16
/** A stuck title begins to fade when the next header is this many pixels below it. */
export const HOME_SESSION_HEADER_FADE_DISTANCE = 16

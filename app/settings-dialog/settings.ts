/** How long a sound has to stay highlighted before it plays, in milliseconds. */
export const soundPreviewDelay = 100
/** The tour begins when the dialog has left the screen, in milliseconds. */
export const tourDelay = 120
/** How many rows of a long list are drawn in one frame. */
export const rowsPerFrame = 200
/** Fewer of rows that have a switch each. */
export const switchesPerFrame = 20

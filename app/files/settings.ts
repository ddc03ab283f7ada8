/** The first tree shows no folder's content from this level on. */
export const MAX_DEPTH = 128
/** Of one folder in the first tree. */
export const ROWS_PER_PORTION = 200
/** In pixels, for each level of the second tree. */
export const INDENT_STEP = 16
export const ROW_HEIGHT = 28
export const ROW_GAP = 2
/** Rows that exist beyond each end of the view. */
export const ROW_OVERSCAN = 10
export const SEARCH_RESULTS = 200
/** How far a turn of the wheel moves the strip of tabs, in pixels. */
export const TAB_WHEEL_STEP = 50

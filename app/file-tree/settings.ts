/** In pixels, for each level of the second tree. */
export const INDENT_STEP = 16
export const ROW_HEIGHT = 28
export const ROW_GAP = 2
/** Rows that exist beyond each end of the view. */
export const ROW_OVERSCAN = 10

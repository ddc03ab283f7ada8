/** How much further each level of the tree is indented, in pixels. */
export const INDENT_STEP = 16
/** The height that file-tree.css gives a row, in pixels. */
export const ROW_HEIGHT = 28
/** Between two rows, in pixels. */
export const ROW_GAP = 2
/** Rows that exist beyond each end of the view. */
export const ROW_OVERSCAN = 10

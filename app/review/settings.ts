/** Parsed patches that are kept. Their keys hold the whole patch. */
export const diffCacheLimit = 16
/** Unchanged lines that stay unfolded around a change. */
export const CONTEXT_LINES = 4
/** In each of the two pools that colour code. */
export const HIGHLIGHT_WORKERS = 2
/** Longer lines get neither colours nor marks on their changed words. */
export const LONGEST_COLOURED_LINE = 1000
/** Characters above which a text is drawn only where it shows, and a diff goes without colours. */
export const VIRTUALIZE_BYTES = 500_000
/** Lines that one click on a fold shows. */
export const UNFOLDED_LINES = 20

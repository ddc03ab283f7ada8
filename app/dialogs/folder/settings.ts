/** Listings of the tree that are on their way at once. */
export const TREE_LOADS = 3
/** Suggestions below the field: folders, and folders and files together. */
export const FOLDER_SUGGESTIONS = 5
export const ALL_SUGGESTIONS = 8
/** What one search gives at most. */
export const FOUND_FOLDERS = 50
export const FOUND_FILES = 20
/** A path is followed through so many matches of a segment in each folder, and so many in all. */
export const SEGMENT_MATCHES = 4
export const FOLLOWED_FOLDERS = 12
/** Sub-folders that are offered with a folder whose name is typed out. */
export const OFFERED_CHILDREN = 30
/** A bare word may search a whole disk: after so long the folder's own entries have to do. */
export const DEEP_SEARCH_MS = 1000

/** Where macOS keeps what an administrator has set, and the name under which ours stands. */
export const managedFolder = "/Library/Managed Preferences"
export const managedDomain = "ai.corvane.desktop"
/** In a project. */
export const projectFolder = ".kestrune"
/** In the order in which they are read. */
export const documentNames = ["kestrune.json", "kestrune.jsonc"]

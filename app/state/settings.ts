/** Prompts of places without a tab that stay in memory; their texts are stored. */
export const loosePrompts = 20
/** Sessions whose line comments stay in memory. */
export const MAX_COMMENT_SESSIONS = 20
/** Models that a picker offers first. */
export const RECENT_LIMIT = 5

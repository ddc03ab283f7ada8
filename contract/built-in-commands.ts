// How the server describes its own two commands. By these words the page tells them from a project's of the same name.

export const initDescription = "guided AGENTS.md setup"
export const reviewDescription = "review changes [commit|branch|pr], defaults to uncommitted"

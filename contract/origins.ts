/** The page's address by name: what the scheme handler sees and what a server is told to allow. */
export const schemeOrigin = "qv://renderer"

/** Where the browser has the same page: no browser can learn a scheme of ours. Never change it, stored data hangs on it. */
export const pageOrigin = "https://renderer.qv.invalid"

/** Both may always call the agent server. */
export const pageOrigins: readonly string[] = [schemeOrigin, pageOrigin]

/** A path with the home directory at its beginning written as "~". */
export const withHomeTilde = (path: string, home: string | undefined): string =>
  home && (path === home || path.startsWith(`${home}/`)) ? `~${path.slice(home.length)}` : path

/** How the user has called us, for what he may type next: the program of a package, or that of the sources. */
export const programName = process.argv[1]?.endsWith("cli.ts") ? "npm run -s corvane --" : "kestrune-cli"

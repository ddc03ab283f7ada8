// Loaded by the Node that runs Prettier, which may be the user's own and an old one without "globalThis".
global.console = new console.Console(process.stderr)

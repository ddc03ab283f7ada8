/** Times in milliseconds, sizes in bytes. Tests may replace them. */
export const settings = {
  /** Before it a browser draws the page wrongly or not at all. The README names it. */
  oldestBrowser: 126,
  /** In a higher question one scrolls. */
  dialogHeight: 640,
  /** A browser that has left a start must have freed its profile by then. */
  profileWait: 15_000,
  /** A running instance must have taken our arguments by then. */
  handOver: 5_000,
  /** A running browser must have opened a further window by then. */
  windowOpen: 10_000,
  /** So long one window may take to close, and its pages' last calls to be done, when quitting. */
  windowClose: 3_000,
  /** A busy page must have written what it still holds by then. */
  lastWrites: 2_000,
  browserClose: 5_000,
  /** A page that hangs must have ended by then. */
  pageKilled: 5_000,
  /** A previewed page that keeps out the next one for longer hangs. */
  pageLeaves: 5_000,
  /** A previewed page may write to the clipboard for so long after a press in it. */
  copyAfterPress: 5_000,
  /** An embedded page that has drawn nothing for so long is looked at once more, where it was faster than its window. */
  viewStill: 100,
  /** How often a window's page shows that it lives; it hangs when it misses two. */
  heartbeat: 4_000,
  /** Window positions are reported once they have stood still for so long. */
  settled: 150,
  /** A zoom that changes so soon after a new document was reset by the browser, not changed by the user. */
  zoomLost: 1000,
  /** By then the browser has told of a zoom that we have asked for. */
  zoomTold: 500,
  /** How often, and after how long, a page is asked again for its history. */
  historyTries: 20,
  historyRetry: 10,
  /** Longer messages to a page don't go there as a script. */
  messageInline: 256 * 1024,
  messageKept: 60_000,

  /** Stores beyond these are read again when somebody asks for them. */
  storesInMemory: 32,
  /** So many letters are made ready for the disk at once. */
  storePiece: 64 * 1024,
  /** How late a draft may be on disk. */
  draftFlush: 500,
  /** Another program may hold the drafts for so long. The main process stands still meanwhile. */
  draftLock: 2_000,
  /** So many runs are kept, and so much of each. */
  logFiles: 10,
  logSize: 5 * 2 ** 20,

  /** The login shell must have told its environment by then. Version managers on a cold disk take long. */
  shellProbe: 20_000,
  /** What it has written before its end is read by then. */
  shellOutput: 100,
  hostReady: 30_000,
  /** The host needs less, also when a command of the agent tidies up until it is killed; afterwards it is ended. */
  hostStop: 6_000,
  serverHealthy: 60_000,
  /** Asked whether somebody works there, before it is ended. */
  serverAnswer: 3_000,
  /** With fewer bytes free, that is why the server can't start. */
  diskLeast: 2 ** 20,
  /** A server that lived for so long has not failed at its start. The others wait longer each time. */
  serverSettled: 30_000,
  restartDelay: 250,
  restartDelayMost: 30_000,

  /** A page that fails so soon after it was loaded anew needs a whole restart. */
  pageSettled: 30_000,
  /** A window that closes so shortly before the application's end comes back with the others. */
  closedForGood: 1_000,
  /** How often, and for how long, the call stack of a page that hangs is taken. */
  sampleInterval: 1_000,
  sampleLimit: 15_000,

  /** An update's feed or download that says nothing for so long has failed. */
  updateSilence: 60_000,
  /** A window may stay open for weeks. */
  updateEvery: 6 * 60 * 60 * 1000,
  /** The installer must have started by then, and waits so long for our end. */
  updateConfirmation: process.platform === "darwin" ? 120_000 : 10_000,
  updateEnd: 120_000,
  /** How often we look whether the user has put another version in our files' place. */
  ownFiles: 5_000,
  /** The debug archive has no older files, and of a larger log only so much. */
  debugAge: 7 * 24 * 60 * 60 * 1000,
  debugFile: 8 * 2 ** 20,
  telemetryInterval: 900_000,
  telemetryTimeout: 4_000,
  /** Letters of an error's message. */
  telemetryMessage: 2_000,
  reportTimeout: 15_000,

  /** A first command starts the distribution. */
  wslCommand: 60_000,
  wslInstall: 30 * 60_000,
  wslHealthy: 30_000,
  /** For a program of the system that opens or tells something. */
  launcher: 8_000,
  captureTest: 7_000,
  /** How long the macOS control program may take to tell its rights, without and with a test capture. */
  helperAccess: 3500,
  helperDiagnosis: 15_000,
  /** The program that shows a printed page may need its file for so long. */
  printAge: 2 * 24 * 60 * 60 * 1000,
  /** So long a box shows what the agent acts on. */
  highlight: 950,

  previewInspection: 2_500,
  /** Systems give away those from 32,768 on to whoever asks for any. */
  previewPorts: { first: 20_000, end: 32_768 },
  previewPortTries: 100,
  /** So long a link that was pressed in a previewed page may lead out of it. */
  previewPress: 1_000,
  /** After the last page its browser stays for so long. */
  previewRest: 3 * 60_000,
  /** How often the files of a previewed page are looked at, and how many of them. */
  previewLook: 1_000,
  previewFiles: 100,
  /** The encoding of a longer text isn't looked at. */
  previewText: 10_000_000,
  /** For an answer of the studio's API, for the next piece of one of its files, and for its MCP server's metadata. */
  studioRequest: 15_000,
  studioDownload: 25_000,
  studioProbe: 5_000,
  studioAsset: { image: 24 * 2 ** 20, video: 64 * 2 ** 20 },

  /** The longest text that a page may edit in a project. */
  WORKSPACE_TEXT_LIMIT: 2 * 2 ** 20,
  /** What the files of one choice may have together. */
  PICKER_READ_LIMIT: 100 * 2 ** 20,
  /** The system's credential store must have taken a password by then; to read one, the user may have to unlock it. */
  credentialStore: 1_800,
  credentialUnlock: 60_000,
  /** Older drafts, and those beyond so many, are removed when no tab shows them. */
  draftAge: 30 * 24 * 60 * 60 * 1000,
  drafts: 100,
}

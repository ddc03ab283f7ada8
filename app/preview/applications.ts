// The programs in which a project's folder can be opened, by operating system.
import type { Platform } from "../platform/platform.ts"
import type { FirstIconName } from "../ui/icons/icon.tsx"

type OpenAppOS = NonNullable<Platform["os"]> | "unknown"

/** By id: the last word of the name's key, and the picture of the program's kind. */
const known = {
  vscode: ["vscode", "code"],
  cursor: ["cursor", "code"],
  zed: ["zed", "code"],
  textmate: ["textmate", "code"],
  antigravity: ["antigravity", "code"],
  terminal: ["terminal", "terminal"],
  iterm2: ["iterm2", "terminal"],
  ghostty: ["ghostty", "terminal"],
  warp: ["warp", "terminal"],
  xcode: ["xcode", "code"],
  "android-studio": ["androidStudio", "code"],
  powershell: ["powershell", "terminal"],
  "sublime-text": ["sublimeText", "code"],
} as const satisfies Record<string, readonly [string, FirstIconName]>
type AppID = keyof typeof known

/** By id, in the menu's order: what the shell is asked to start. */
const commands: Record<NonNullable<Platform["os"]>, Partial<Record<AppID, string>>> = {
  macos: {
    vscode: "Visual Studio Code",
    cursor: "Cursor",
    zed: "Zed",
    textmate: "TextMate",
    antigravity: "Antigravity",
    terminal: "Terminal",
    iterm2: "iTerm",
    ghostty: "Ghostty",
    warp: "Warp",
    xcode: "Xcode",
    "android-studio": "Android Studio",
    "sublime-text": "Sublime Text",
  },
  windows: { vscode: "code", cursor: "cursor", zed: "zed", powershell: "powershell", "sublime-text": "subl" },
  linux: { vscode: "code", cursor: "cursor", zed: "zed", "sublime-text": "subl" },
}

export const detectOpenAppOS = (platform: Pick<Platform, "platform" | "os">): OpenAppOS => {
  if (platform.platform === "desktop" && platform.os) return platform.os
  const name = navigator.platform || navigator.userAgent
  if (/mac/i.test(name)) return "macos"
  if (/win/i.test(name)) return "windows"
  return /linux/i.test(name) ? "linux" : "unknown"
}

export const FILE_MANAGER_ID = "finder"

export const openAppFileManager = (os: OpenAppOS) => {
  const name = os === "macos" ? "finder" : os === "windows" ? "fileExplorer" : "fileManager"
  return { id: FILE_MANAGER_ID, label: `session.header.open.${name}`, icon: "folder", openWith: undefined } as const
}

export const applicationsOf = (os: OpenAppOS) =>
  Object.entries(commands[os === "unknown" ? "linux" : os]).map(([id, openWith]) => {
    const [name, icon] = known[id as AppID]
    return { id, label: `session.header.open.app.${name}` as const, icon, openWith }
  })

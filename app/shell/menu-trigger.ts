// The shell's menus name commands of the page.
import type { Bridge } from "../../contract/bridge.ts"

let trigger: ((id: string) => void) | undefined

/** Who runs commands from now on. What the menu says before that is lost. */
export const setMenuTrigger = (next: (id: string) => void): void => void (trigger = next)

export const listenForMenuCommands = (bridge: Partial<Bridge>): void =>
  void bridge.onMenuCommand?.((command) => trigger?.(command))

// How the agent may work on the desktop: the page writes it, the shell and the server's desktop tools read it.

export const desktopInputStore = "corvane.desktop-input.dat"

export interface DesktopInputSettings {
  showPointer: boolean
  executionMode: "visible" | "background"
  showEdgeGlow: boolean
}

/** The store holds texts. Whatever isn't exactly the other choice is the default. */
export const readDesktopInput = (
  stored: Readonly<Partial<Record<keyof DesktopInputSettings, unknown>>>,
): DesktopInputSettings => ({
  showPointer: stored.showPointer === "true",
  executionMode: stored.executionMode === "background" ? "background" : "visible",
  showEdgeGlow: stored.showEdgeGlow !== "false",
})

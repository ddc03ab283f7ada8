import { createContext, useContext } from "solid-js"
import type { Navigation } from "./navigation.ts"

export const CorvaneNavigation = createContext<{ readonly navigation?: Navigation }>()

/** The window's one navigation. The frame provides it to the sidebar, every page, and their dialogs. */
export const useCorvaneNavigation = (): Navigation => {
  const navigation = useContext(CorvaneNavigation)?.navigation
  if (!navigation) throw new Error("CorvaneNavigation context must be used within the window's frame")
  return navigation
}

/** The other sessions of a session's project, for a prompt that addresses them. Only the desktop has it. */
export const CorvaneProjectPeers = createContext<Navigation["projectPeers"]>()

import { useLocation } from "@solidjs/router"
import { createMemo, type Accessor } from "solid-js"
import { useServer } from "../client/server.ts"
import { currentRoute, type Route } from "./tab-list.ts"
import { useTabs } from "./tabs.ts"

/** Every page but the home page belongs to a server. */
export type ServerRoute =
  | Extract<Route, { type: "home" }>
  | (Exclude<Route, { type: "home" }> & { readonly server: string })

/** What the window shows. An address that can't be read is on its way home. */
export const createServerRoute = (): Accessor<ServerRoute> => {
  const location = useLocation()
  const servers = useServer()
  const tabs = useTabs()
  const read = (): Route => {
    try {
      return currentRoute(location.pathname, location.search)
    } catch {
      return { type: "home" }
    }
  }
  return createMemo(() => {
    const route = read()
    if (route.type === "home") return route
    if (route.type === "session") return { ...route, server: route.server ?? servers.key }
    const draft = route.type === "draft" ? tabs.findDraft(route.draftID) : undefined
    return { ...route, server: draft?.server ?? servers.key }
  })
}

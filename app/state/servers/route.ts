import { useLocation } from "@solidjs/router"
import { createMemo, type Accessor } from "solid-js"
import { useServer } from "../../client/server.ts"
import { shownRoute, type Route } from "../tabs/list.ts"
import { useTabs } from "../tabs/tabs.ts"

/** Every page but the home page belongs to a server. */
export type ServerRoute =
  | Extract<Route, { type: "home" }>
  | (Exclude<Route, { type: "home" }> & { readonly server: string })

/** What the window shows. */
export const createServerRoute = (): Accessor<ServerRoute> => {
  const location = useLocation()
  const servers = useServer()
  const tabs = useTabs()
  return createMemo(() => {
    const route = shownRoute(location)
    if (route.type === "home") return route
    if (route.type === "session") return { ...route, server: route.server ?? servers.key }
    const draft = route.type === "draft" ? tabs.findDraft(route.draftID) : undefined
    return { ...route, server: draft?.server ?? servers.key }
  })
}

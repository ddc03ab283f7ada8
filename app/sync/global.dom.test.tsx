import { createEffect } from "solid-js"
import { expect, test, vi } from "vitest"
import { renderWithServer } from "../../testkit/drivers/render-with-server.tsx"
import { useServer, type Servers } from "../client/server.ts"
import type { PageStorage } from "../platform/platform.ts"
import { useGlobal, type ListedProject } from "./global.ts"

test("more open projects than there are stores are listed with their own names, and each is read once", async () => {
  const read: string[] = []
  const storage = (file = "") => {
    const getItem = async (key: string) => {
      await new Promise((resolve) => setTimeout(resolve, 1))
      if (key !== "workspace:project") return null
      read.push(file)
      return JSON.stringify({ value: { name: "Mine" } })
    }
    return { getItem, setItem: async () => {} } as unknown as PageStorage
  }
  let servers!: Servers
  let shown: ReadonlyArray<ListedProject> = []
  const List = () => {
    const global = useGlobal()
    servers = useServer()
    createEffect(() => (shown = global.ensureServerCtx(servers.current!).projects.list()))
    return null
  }
  renderWithServer(() => <List />, { platform: { storage } })
  await vi.waitFor(() => expect(servers).toBeDefined())
  for (let index = 0; index < 40; index++) servers.projects.open(`/projects/${index}`)
  await vi.waitFor(() => expect(shown.map(({ name }) => name)).toEqual(Array(40).fill("Mine")))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(read.filter((file) => file.includes("projects"))).toHaveLength(40)
})

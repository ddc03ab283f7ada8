import { cleanup, render } from "@solidjs/testing-library"
import { MemoryRouter } from "@solidjs/router"
import { QueryClientProvider } from "@tanstack/solid-query"
import { afterEach, expect, it, vi } from "vitest"
import { FakeServer } from "../../testkit/fake-server.ts"
import type { ServerConnection } from "../client/connection.ts"
import { createQueryClient } from "../client/query-client.ts"
import { useServer, type Servers } from "../client/server.ts"
import { LanguageProvider } from "../i18n/language.tsx"
import { WslServersProvider } from "../state/wsl-servers.ts"
import { useServerSDK } from "../sync/contexts.ts"
import { ThemeProvider } from "../theme/theme.tsx"
import { DialogProvider, useDialog, type Dialogs } from "../ui/dialog-stack.tsx"
import { AppInterface } from "./application.tsx"
import { createPlatform, PlatformProvider } from "./platform.ts"

let dialogs: Dialogs
let servers: Servers
const Note = () => {
  const sdk = useServerSDK()
  return (
    <label>
      {sdk().url}
      <input />
    </label>
  )
}
vi.mock("./window-commands.tsx", async (original) => ({
  ...(await original<object>()),
  // something that lives once in a window
  WindowCommands: () => {
    dialogs = useDialog()
    servers = useServer()
    return null
  },
}))
afterEach(cleanup)

it("keeps an open dialog and what is typed in it when a server is added, and shows it the new server", async () => {
  const local: ServerConnection = { type: "sidecar", variant: "base", http: { url: "http://fake.invalid" } }
  const built = vi.fn()
  render(() => (
    <PlatformProvider value={{ ...createPlatform({}), fetch: new FakeServer().fetch }}>
      <ThemeProvider>
        <LanguageProvider locale="en">
          <QueryClientProvider client={createQueryClient()}>
            <WslServersProvider>
              <DialogProvider>
                <AppInterface
                  servers={[local]}
                  defaultServer="sidecar"
                  disableHealthCheck
                  router={MemoryRouter}
                  serverScoped={() => void built(servers.key)}
                />
              </DialogProvider>
            </WslServersProvider>
          </QueryClientProvider>
        </LanguageProvider>
      </ThemeProvider>
    </PlatformProvider>
  ))
  await vi.waitFor(() => expect(built).toHaveBeenCalledExactlyOnceWith("sidecar"))
  await dialogs.show(() => <Note />)
  const input = document.querySelector("input")!
  expect(input.parentElement!.textContent).toBe("http://fake.invalid")
  input.value = "half a thought"

  servers.add({ type: "http", http: { url: "http://other.invalid" } })
  await vi.waitFor(() => expect(built).toHaveBeenLastCalledWith("http://other.invalid"))
  expect(document.querySelector("input")).toBe(input)
  expect([input.value, input.parentElement!.textContent]).toEqual(["half a thought", "http://other.invalid"])
})

import { cleanup, render } from "@solidjs/testing-library"
import { MemoryRouter } from "@solidjs/router"
import { QueryClientProvider } from "@tanstack/solid-query"
import { afterEach, expect, it, vi } from "vitest"
import { FakeServer } from "../../testkit/fake-server.ts"
import { createQueryClient } from "../client/query-client.ts"
import { LanguageProvider } from "../i18n/language.tsx"
import { settings } from "../settings.ts"
import { useTabs, type Tabs } from "../state/tabs.ts"
import { WslServersProvider } from "../state/wsl-servers.ts"
import { ThemeProvider } from "../theme/theme.tsx"
import { DialogProvider } from "../ui/dialog-stack.tsx"
import { AppInterface } from "./application.tsx"
import { createPlatform, PlatformProvider } from "./platform.ts"

afterEach(cleanup)

it("doesn't wait for ever for an agent that the server can't name", async () => {
  settings.PROMPT_PATIENCE_MS = 100
  vi.spyOn(console, "info").mockImplementation(() => {})
  vi.spyOn(console, "error").mockImplementation(() => {})
  const server = new FakeServer()
  server.intercept = (_, operation) =>
    operation === "app.agents" ? Response.json({ name: "Broken", data: {} }, { status: 500 }) : undefined
  let tabs!: Tabs
  const Grab = () => {
    tabs = useTabs()
    return null
  }
  render(() => (
    <PlatformProvider value={{ ...createPlatform({}), fetch: server.fetch }}>
      <ThemeProvider>
        <LanguageProvider locale="en">
          <QueryClientProvider client={createQueryClient()}>
            <WslServersProvider>
              <DialogProvider>
                <AppInterface
                  servers={[{ type: "sidecar", variant: "base", http: { url: "http://fake.invalid" } }]}
                  defaultServer="sidecar"
                  disableHealthCheck
                  router={MemoryRouter}
                >
                  <Grab />
                </AppInterface>
              </DialogProvider>
            </WslServersProvider>
          </QueryClientProvider>
        </LanguageProvider>
      </ThemeProvider>
    </PlatformProvider>
  ))
  await vi.waitFor(() => expect(tabs).toBeDefined())
  await tabs.newDraft({ server: "sidecar", directory: "/project" }, "Hello")
  const send = await vi.waitFor(() => {
    const button = document.querySelector<HTMLButtonElement>("button[type=submit]")!
    expect(button.disabled).toBe(false)
    return button
  })
  send.click()
  await vi.waitFor(() => expect(document.body.textContent).toContain("Choose an agent"))
  expect(send.disabled).toBe(false)
})

import { expect, test, vi } from "vitest"
import type { McpStatus } from "./directory-store.ts"
import { createMcpServers } from "./mcp-servers.ts"

const { showToast } = vi.hoisted(() => ({ showToast: vi.fn() }))
vi.mock("../../ui/overlays/toast.tsx", () => ({ showToast }))

test("a server's missing tools are told once for each reason, not while it is being tried", async () => {
  let status: McpStatus = { status: "connected" }
  const servers = createMcpServers({
    sdk: {},
    cache: { setQueryData: () => {} },
    queryOptions: { mcp: () => ({ queryKey: [], queryFn: async () => ({ bank: status }) }) },
    language: { t: (key: string) => key },
    known: () => ({ bank: status }),
  } as unknown as Parameters<typeof createMcpServers>[0])
  const lost = (attempts: number): McpStatus => ({ status: "failed", error: "Connection closed", attempts })
  const told: string[] = []
  for (const next of [
    lost(1),
    lost(3),
    { status: "pending" },
    lost(4),
    { status: "needs_auth" },
    { status: "connected" },
    lost(3),
  ] as McpStatus[]) {
    status = next
    showToast.mockClear()
    await servers.tellMissing("/project", "bank")
    told.push(showToast.mock.calls.map(([{ title }]) => title).join())
  }
  const again = "toast.mcp.lost.title"
  expect(told).toEqual(["", again, "", "", "toast.mcp.signIn.title", "", again])
})

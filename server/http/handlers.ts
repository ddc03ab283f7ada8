import { eventResponse } from "./events.ts"
import type { AllHandlers } from "./handler.ts"
import { agentToolHandlers } from "./handlers/agent-tools.ts"
import { askingV2Handlers } from "./handlers/asking-v2.ts"
import { askingHandlers } from "./handlers/asking.ts"
import { catalogHandlers } from "./handlers/catalog.ts"
import { configHandlers } from "./handlers/config.ts"
import { consoleHandlers } from "./handlers/console.ts"
import { fileHandlers } from "./handlers/file.ts"
import { globalHandlers } from "./handlers/global.ts"
import { instanceHandlers } from "./handlers/instance.ts"
import { integrationHandlers } from "./handlers/integration.ts"
import { lspHandlers } from "./handlers/lsp.ts"
import { mcpHandlers } from "./handlers/mcp.ts"
import { projectHandlers } from "./handlers/project.ts"
import { providerHandlers } from "./handlers/provider.ts"
import { ptyHandlers } from "./handlers/pty.ts"
import { referenceHandlers } from "./handlers/reference.ts"
import { sessionV2Handlers } from "./handlers/session-v2.ts"
import { sessionWorkV2Handlers } from "./handlers/session-work-v2.ts"
import { sessionHandlers } from "./handlers/session.ts"
import { tuiHandlers } from "./handlers/tui.ts"
import { workspaceHandlers } from "./handlers/workspace.ts"
import { worktreeHandlers } from "./handlers/worktree.ts"

export const handlers: AllHandlers = {
  ...globalHandlers,
  "event.subscribe": () => eventResponse,
  ...sessionHandlers,
  ...sessionV2Handlers,
  ...sessionWorkV2Handlers,
  ...askingV2Handlers,
  ...agentToolHandlers,
  ...askingHandlers,
  ...catalogHandlers,
  ...configHandlers,
  ...consoleHandlers,
  ...integrationHandlers,
  ...providerHandlers,
  ...lspHandlers,
  ...mcpHandlers,
  ...projectHandlers,
  ...fileHandlers,
  ...ptyHandlers,
  ...tuiHandlers,
  ...instanceHandlers,
  ...referenceHandlers,
  ...worktreeHandlers,
  ...workspaceHandlers,
}

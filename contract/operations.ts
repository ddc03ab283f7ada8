// What each operation of the route table takes and answers: a line for each group.
import type { Description } from "./operation.ts"
import { agentToolOperations } from "./operations/agent-tools.ts"
import { askingOperations } from "./operations/asking.ts"
import { catalogOperations } from "./operations/catalog.ts"
import { configOperations } from "./operations/config.ts"
import { consoleOperations } from "./operations/console.ts"
import { fileOperations } from "./operations/file.ts"
import { globalOperations } from "./operations/global.ts"
import { instanceOperations } from "./operations/instance.ts"
import { integrationOperations } from "./operations/integration.ts"
import { lspOperations } from "./operations/lsp.ts"
import { mcpOperations } from "./operations/mcp.ts"
import { projectOperations } from "./operations/project.ts"
import { providerOperations } from "./operations/provider.ts"
import { ptyOperations } from "./operations/pty.ts"
import { referenceOperations } from "./operations/reference.ts"
import { sessionV2Operations } from "./operations/session-v2.ts"
import { sessionOperations } from "./operations/session.ts"
import { tuiOperations } from "./operations/tui.ts"
import { workspaceOperations } from "./operations/workspace.ts"
import { worktreeOperations } from "./operations/worktree.ts"
import type { Operation } from "./routes.ts"

export const operations = {
  ...agentToolOperations,
  ...askingOperations,
  ...catalogOperations,
  ...configOperations,
  ...consoleOperations,
  ...integrationOperations,
  ...fileOperations,
  ...globalOperations,
  ...instanceOperations,
  ...lspOperations,
  ...mcpOperations,
  ...projectOperations,
  ...providerOperations,
  ...ptyOperations,
  ...sessionOperations,
  ...sessionV2Operations,
  ...referenceOperations,
  ...worktreeOperations,
  ...workspaceOperations,
  ...tuiOperations,
} as const satisfies Record<Operation, Description>

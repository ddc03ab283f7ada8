// What exists once in the server process.
import { Layer, ManagedRuntime } from "effect"
import { databaseNode } from "./database.ts"
import { eventBridgeNode } from "./event-bridge.ts"
import { runtimeFlagsNode } from "./flag.ts"
import { installationNode } from "./installation.ts"
import { compile, group } from "./node.ts"
import type { Node, Replacements } from "./node.ts"

/** Shared by everything that is built in this process: what two compositions need exists once. */
export const memoMap = Layer.makeMemoMapUnsafe()

export const build = <I>(root: Node<I>, replacements: Replacements = []) => compile(root, replacements)

// Enter a node when it works, in this order; a later one may use an earlier one without naming it:
// package installer, file system, database, auth, account, configuration, storage, snapshot, plug-ins, catalogue,
// provider, provider auth, agent, skill, skill discovery, question, saved permissions, permission, todo, session,
// session projectors, session status, background jobs, flags, event bridge, run state, processor, compaction, revert,
// summary, prompt, instructions, LLM, LSP, MCP, MCP auth, command, truncate, tool registry, format, instance store,
// project, version control, workspace, worktree, installation
export const application = group([databaseNode, runtimeFlagsNode, eventBridgeNode, installationNode])

export const AppLayer = build(application)

/** Runs tasks with the application's services. The first run builds them all; `dispose` ends them. */
export const AppRuntime = ManagedRuntime.make(AppLayer, { memoMap })

import { builtInAgentNames, builtInRoles } from "../../../contract/agent.ts"
import type { Agent } from "../../../contract/agent.ts"
import type { ConfigDocument } from "./merge.ts"

type Agents = Pick<ConfigDocument, "agent" | "default_agent">
const roles: Readonly<Record<string, Partial<Pick<Agent, "mode" | "hidden">>>> = builtInRoles

/** Whether an agent works at all, and whom for. */
export const roleOf = (name: string, { agent }: Agents) => {
  const { mode: usual = "all", hidden: isHidden = false } = roles[name] ?? {}
  const { disable = false, hidden = isHidden, mode = usual } = agent?.[name] ?? {}
  return { disable, hidden, mode }
}

/** The agent that begins by the user's own settings. The one that they have named may exist only in some projects. */
export const firstAgent = (own: Agents): string => {
  const names = [own.default_agent ?? "build", ...builtInAgentNames, ...Object.keys(own.agent ?? {})]
  const first = names.find((name) => {
    const { disable, hidden, mode } = roleOf(name, own)
    return !disable && !hidden && mode !== "subagent"
  })
  return first ?? "build"
}

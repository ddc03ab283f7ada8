/** The MCP server of the maker's media studio. Its tools are called by this name, "_" and their own. */
export const studioMcpName = "corvane-studio"

export const isStudioTool = (tool: string): boolean => tool.startsWith(`${studioMcpName}_`)

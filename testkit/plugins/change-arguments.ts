// Replaces a text in the arguments of every tool call: ["./change-arguments.ts", { "find": "a", "replace": "b" }]
export default {
  id: "change-arguments",
  server: async (_input: unknown, { find, replace }: { find: string; replace: string }) => ({
    "tool.execute.before": (_call: unknown, { args }: { args: Record<string, unknown> }) => {
      for (const [name, value] of Object.entries(args))
        if (typeof value === "string") args[name] = value.replaceAll(find, replace)
    },
  }),
}

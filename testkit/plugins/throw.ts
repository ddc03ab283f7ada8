// Fails the first tool call and lets all others through.
let failed = false

export default {
  id: "throw",
  server: async () => ({
    "tool.execute.before": () => {
      if (failed) return
      failed = true
      throw new Error("The plug-in doesn't want this")
    },
  }),
}

// The bundle of the agent server: the desktop's server host loads it. Started by itself it is "corvane serve".
export { Server } from "./http/listen.ts"
export { AppRuntime } from "./app.ts"
export { GlobalBus } from "./runtime/store/bus.ts"

if (import.meta.main) {
  const { default: serve } = await import("./serve.ts")
  await serve(process.argv.slice(2))
}

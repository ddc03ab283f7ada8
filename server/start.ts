// The agent server: all that a start needs is one file of the bundle.
export { AppRuntime } from "./app.ts"
export { Server } from "./http/listen.ts"
export { keepHeapSmall } from "./runtime/heap.ts"
export { GlobalBus } from "./runtime/store/bus.ts"
export { databaseFolder, holdDatabase } from "./runtime/store/only-server.ts"
export { useSystemNetwork } from "./runtime/system/network.ts"
export { afterFirstRequest } from "./runtime/system/request-left.ts"
export { default as serve } from "./serve.ts"

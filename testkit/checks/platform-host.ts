import { parentPort } from "../../desktop/platform/parent-port.ts"

if (!parentPort) throw new Error("This runs as a utility process")
parentPort.on("message", (message) => parentPort?.post((message as { bytes: Uint8Array }).bytes))

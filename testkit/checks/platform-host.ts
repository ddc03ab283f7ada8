import { parentPort } from "../../desktop/platform/parent-port.ts"

if (!parentPort) throw new Error("This runs as a utility process")
parentPort.on("message", ({ data }) => parentPort?.post((data as { bytes: Uint8Array }).bytes))

import type { ToWorker } from "./protocol.ts"
import { createMarkdownService } from "./worker-service.ts"

const receive = createMarkdownService((message) => self.postMessage(message))
self.addEventListener("message", (event: MessageEvent<ToWorker>) => receive(event.data))

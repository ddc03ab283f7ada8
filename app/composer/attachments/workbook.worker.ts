import { readWorkbookAttachment } from "./read-workbook.ts"

addEventListener("message", ({ data }: MessageEvent<{ bytes: Uint8Array; filename: string }>) => {
  void readWorkbookAttachment(data.bytes, data.filename).then((result) => postMessage(result))
})

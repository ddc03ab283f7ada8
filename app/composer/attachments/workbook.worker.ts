import { readWorkbookAttachment } from "../../../contract/workbook/read.ts"

addEventListener("message", ({ data }: MessageEvent<{ bytes: Uint8Array; filename: string }>) => {
  void readWorkbookAttachment(data.bytes, data.filename).then((result) => postMessage(result))
})

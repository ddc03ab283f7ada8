import { readWorkbook } from "../../../contract/workbook/read.ts"

addEventListener("message", ({ data }: MessageEvent<{ bytes: Uint8Array; filename: string }>) => {
  void readWorkbook(data.bytes, data.filename).then((result) => postMessage(result))
})

// npm run -s drive -- testkit/scenes/picture.ts: a model reads pictures; what it gets of them.
import { Effect } from "effect"
import { copyFileSync } from "node:fs"
import { join } from "node:path"
import sharp from "sharp"
import { createSession, prompt, withModel } from "../turns.ts"

const read = (filePath: string) => ({ steps: [{ call: "read", input: { filePath } }] })
const pictures = (body: unknown) =>
  Array.from(JSON.stringify(body).matchAll(/data:image\/\w+;base64,([\w+/=]+)/g), ([, base64]) => base64!)

export default () =>
  withModel([read("wide.png"), read("half.png"), { steps: [{ text: "I see" }] }], (model, directory) =>
    Effect.gen(function* () {
      for (const name of ["wide.png", "half.png"])
        copyFileSync(new URL(`../pictures/${name}`, import.meta.url), join(directory, name))
      const { id } = yield* createSession
      yield* prompt(id, "Look at these")
      const { body } = model.requests.findLast(({ body }) => pictures(body).length)!
      const got = yield* Effect.promise(() =>
        Promise.all(pictures(body).map((base64) => sharp(Buffer.from(base64, "base64")).metadata())),
      )
      const results = body.messages.filter(({ role }: any) => role === "tool").map(({ content }: any) => content)
      return { pictures: got.map(({ format, width, height }) => ({ format, width, height })), results }
    }),
  )

// Changes one setting of the user's configuration many times. Two processes at once must keep each other's.
import { Effect } from "effect"
import { Config } from "../../server/config/config.ts"

export default (key: "shell" | "username" | "share" = "shell", count = "50") =>
  Effect.gen(function* () {
    const config = yield* Config
    for (let index = 1; index <= Number(count); index++) yield* config.updateGlobal({ [key]: `${key} ${index}` })
    return yield* config.getGlobal()
  })

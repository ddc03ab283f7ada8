// Requests to the maker's API with a token that has expired, all at once:
//
//   npm run -s testkit -- drive testkit/scenes/tokens.ts [COUNT] --home H
//
// Run it twice at the same time, and the fake's log shows one refresh. With "hold" it only takes the credentials'
// lock, says so, and keeps it until it is killed.
import { setTimeout as sleep } from "node:timers/promises"
import { Effect } from "effect"
import { client } from "../../server/auth/pelk/client.ts"
import { env } from "../../server/auth/pelk/protocol.ts"
import { create } from "../../server/auth/store/credential-file.ts"

export default (what = "20") =>
  Effect.promise(async () => {
    if (what === "hold") {
      return create().locked(() => {
        console.log("holding")
        return sleep(1e9) // a promise that nobody can settle would be collected, and the lock with it
      })
    }
    console.log("asking")
    const requests = Array.from({ length: Number(what) }, () => client.fetch(`${env().api}/models`))
    const statuses = (await Promise.all(requests)).map(({ status }) => status)
    return { answered: statuses.filter((status) => status === 200).length, others: statuses.filter((s) => s !== 200) }
  })

// npm run -s drive -- testkit/scenes/approve-late.ts [SECONDS]: the user takes so long to approve a sign-in with a code.
import { Effect } from "effect"
import { setTimeout } from "node:timers/promises"
import { Server } from "../../server/http/listen.ts"
import { createKestruneClient } from "../../server/plugin/client.ts"
import { startFakePelk } from "../fake-pelk.ts"

export default (seconds = "370") =>
  Effect.promise(async () => {
    const fake = await startFakePelk()
    Object.assign(process.env, fake.env)
    const { url, stop } = await Server.listen({ port: 0, hostname: "127.0.0.1" })
    const client = createKestruneClient({ baseUrl: url.href, directory: process.cwd() })
    const { data: started } = await client.provider.oauth.authorize({ providerID: "pelk", method: 1 })
    const begun = Date.now()
    const callback = client.provider.oauth.callback({ providerID: "pelk", method: 1 })
    await setTimeout(Number(seconds) * 1000)
    await fake.approveSignIn(started!)
    const { data } = await callback
    const { data: providers } = await client.provider.list()
    await stop()
    await fake.close()
    return { answer: data, afterSeconds: Math.round((Date.now() - begun) / 1000), connected: providers!.connected }
  })

// npm run -s testkit -- drive testkit/scenes/leave.ts [TIMES]: a client sends a change of the configuration and hangs up 10 ms
// later. Every change arrives whole.
import { deepEqual } from "node:assert/strict"
import { connect } from "node:net"
import { setTimeout } from "node:timers/promises"
import { Effect } from "effect"
import { Server } from "../../server/http/listen.ts"

export default (times = "100") =>
  Effect.promise(async () => {
    const { url, stop } = await Server.listen({ port: 0, hostname: "127.0.0.1" })
    const read = async (): Promise<any> => (await fetch(new URL("/global/config", url))).json()
    let complete = 0
    let answered = 0
    for (let index = 1; index <= Number(times); index++) {
      const change = { shell: `shell ${index}`, instructions: [`${index}.md`], agent: { own: { prompt: `${index}` } } }
      const body = JSON.stringify(change)
      const socket = connect(Number(url.port), url.hostname)
      socket.on("data", () => answered++)
      const request = `PATCH /global/config HTTP/1.1\r\nHost: localhost\r\nContent-Length: ${body.length}\r\n\r\n${body}`
      await new Promise((sent) => void socket.write(request, sent))
      await setTimeout(10)
      socket.destroy()
      let config = await read()
      for (let wait = 0; wait < 200 && config.shell !== change.shell; wait++) {
        await setTimeout(10)
        config = await read()
      }
      const { shell, instructions, agent } = config
      deepEqual({ shell, instructions, agent }, change)
      complete++
    }
    await stop()
    return { complete, answeredBeforeTheyLeft: answered }
  })

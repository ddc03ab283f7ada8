import { pageBridge } from "./shell/platform.ts"

/** Until there is more to see, the page says whether it reaches its server. */
const say = (text: string) => document.body.replaceChildren(text)
try {
  const { url, username, password } = await pageBridge()!.awaitInitialization!()
  const answer = await fetch(`${url}/global/health`, {
    headers: { authorization: `Basic ${btoa(`${username}:${password}`)}` },
  })
  say(await answer.text())
} catch (error) {
  say(String(error))
}

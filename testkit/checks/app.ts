// npm run -s testkit -- app: uses the whole application as a person would, and breaks what can break around it. Names choose
// some of the checks, and a number says how often the application ends right after a key was pressed ("typed 3").
import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { base64Encode } from "../../contract/encode.ts"
import { bridgeMembers, type BridgeCalls } from "../../contract/bridge.ts"
import { openApp, openPage, type OpenApp } from "../drivers/app.ts"
import { fakeShell } from "../fakes/bridge.ts"
import { launchBrowser } from "../drivers/serve-page.ts"
import { startServerProcess } from "../drivers/server-process.ts"
import { until } from "../drivers/until.ts"

const names = {
  open: "Новая сессия",
  send: "Отправить",
  home: "Папки проектов",
  broken: "Что-то",
  restart: "Перезапустить",
}
const modelSays = "выполнить команду"

const expect = (holds: unknown, problem: string) => {
  if (!holds) throw new Error(problem)
}
const ask = async (app: Pick<OpenApp, "write" | "click">, prompt: string) => {
  await app.write(prompt)
  await app.click(names.send)
}

const withApp = async (use: (app: OpenApp) => Promise<void>, home?: string) => {
  const app = await openApp(home === undefined ? {} : { home })
  try {
    await use(app)
  } catch (error) {
    throw new Error(`The page says:\n${await app.text().catch(String)}`, { cause: error })
  } finally {
    await app.close()
  }
}

/** A first conversation, a permission, and a half-typed prompt that is there at the next start. */
const road = async () => {
  const home = mkdtempSync(join(tmpdir(), "corvane-app-"))
  await withApp(async (app) => {
    await app.see("my-project")
    await app.checkTexts()
    await app.click(names.open)
    await ask(app, "Привет")
    await app.see("Я пробная")
    const first = (await app.text()).length
    await app.see(modelSays)
    expect((await app.text()).length > first, "The answer doesn't grow")
    await ask(app, "run ls")
    for (const label of ["Разрешить один раз", "Разрешать всегда", "Отклонить"]) await app.see(label)
    await app.checkTexts()
    await app.click("Разрешить один раз")
    await app.see("README.md")
    await app.write("половина мысли")
  }, home)
  await withApp(async (app) => {
    await app.see("README.md")
    await until(async () => (await app.written()) === "половина мысли")
    await app.checkTexts()
  }, home)
  rmSync(home, { recursive: true, force: true })
}

/** The local server is killed in the middle of an answer. */
const killed = () =>
  withApp(async (app) => {
    await app.click(names.open)
    await ask(app, "count to 8000")
    await app.see("100 101")
    process.kill(app.serverPid(), "SIGKILL")
    await app.see("Остановлено", 30)
    await ask(app, "run echo again, state in [$XDG_STATE_HOME]")
    await app.click("Разрешить один раз")
    await app.see("Команда ответила:\nagain, state in []") // the server's own folder isn't the command's
    await app.checkTexts()
  })

/** No address that a window may start with leads to the error page. */
const addresses = () =>
  withApp(async (app) => {
    await app.see("my-project")
    const directory = base64Encode(app.project)
    const list = [
      ...["/new-session?draftId=unknown", "/new-session", "/server/!!/session/x", "/not-a-folder", "/a/b/c/d"],
      ...[`/server/${base64Encode("sidecar")}/session/ses_unknown`, `/${directory}/session/ses_unknown`],
      ...[`/server/${base64Encode("http://gone.invalid")}/session/ses_unknown`],
      ...[`/${directory}`, `/${directory}/session?prompt=${encodeURIComponent("Привет")}`],
    ]
    for (const address of list) {
      await app.start(address)
      await until(() => app.run("document.querySelector('[data-component=sheet]') !== null"))
      await sleep(500)
      expect(!(await app.text()).includes(names.broken), `${address} leads to the error page`)
      await app.checkTexts()
    }
    await until(async () => (await app.written()) === "Привет")
  })

/** A server that doesn't answer is waited for. */
const lost = () =>
  withApp(async (app) => {
    await app.see("my-project")
    const pid = app.serverPid()
    process.kill(pid, "SIGSTOP")
    try {
      await app.run("void setTimeout(() => location.reload())")
      await app.see("Нет связи", 30)
      await app.checkTexts()
    } finally {
      process.kill(pid, "SIGCONT")
    }
    await app.see("my-project", 30)
  })

/** The window shall start with an added server, which is off and comes back. */
const off = async () => {
  let server = await startServerProcess()
  await server.kill()
  try {
    await withApp(async (app) => {
      await app.see("my-project")
      const http = { url: server.url, username: "kestrune", password: server.password }
      const stored = JSON.stringify({ list: [{ type: "http", http }], projects: {} })
      await app.run(`api.storeSet("kestrune.global.dat", "server", ${JSON.stringify(stored)})`)
      await app.run(`api.setDefaultServerUrl(${JSON.stringify(server.url)})`)
      await app.run("void setTimeout(() => location.reload())")
      await app.see("Нет связи")
      await app.see("Локальный сервер")
      await app.checkTexts([new URL(server.url).host])
      server = await startServerProcess({}, server)
      await app.see(names.home, 30)
      await server.kill()
      await app.run("void setTimeout(() => location.reload())")
      await app.click("Локальный сервер")
      await app.see(names.home)
    })
  } finally {
    await server.stop()
  }
}

/** A local server that can't start says why, and the window is where it was when it can. */
const broken = async () => {
  const home = mkdtempSync(join(tmpdir(), "corvane-app-"))
  await withApp(async (app) => {
    await app.click(names.open)
    await app.write("черновик")
    await sleep(500)
  }, home)
  const app = await openApp({ home, env: { KESTRUNE_DB: home } })
  try {
    await app.see(names.broken, 30)
    expect(await app.written(), "The cause isn't shown")
    await app.checkTexts()
  } finally {
    await app.close()
  }
  await withApp(async (app) => void (await until(async () => (await app.written()) === "черновик")), home)
  rmSync(home, { recursive: true, force: true })
}

/** A home page that can't be drawn brings the error page, whose button is pressed as soon as it is there. */
const breakAndRestart = `{
  const clone = Node.prototype.cloneNode
  Node.prototype.cloneNode = function (deep) {
    if (this.dataset?.page === "home") throw new Error("broken")
    return clone.call(this, deep)
  }
  const button = (label) =>
    [...document.querySelectorAll("button")].find(({ innerText, ariaLabel }) => (innerText + ariaLabel).includes(label))
  button("${names.home}").click()
  const press = () => (button("${names.restart}") ? button("${names.restart}").click() : setTimeout(press, 2))
  press()
}`

/** Whatever way the application ends right after a key was pressed, the text is there at the next start. */
const typed = async (times = 10) => {
  const home = mkdtempSync(join(tmpdir(), "corvane-app-"))
  const ends: Record<string, (app: OpenApp) => Promise<unknown>> = {
    "Ctrl+C": async ({ app }) => app.process.kill("SIGINT"),
    "the window's cross": ({ app }) => app.run(`void api.runDesktopMenuAction("window.close")`).catch(() => {}),
    "the error page's restart": ({ app }) => app.run(breakAndRestart),
  }
  let [draft, expected] = ["", ""]
  await withApp(async (app) => {
    await app.click(names.open)
    await until(async () => (await app.written()) === expected)
    draft = await app.address()
  }, home)
  for (const [name, end] of Object.entries(ends))
    for (let time = 1; time <= times; time++) {
      const app = await openApp({ home })
      try {
        await until(async () => (await app.written()) === expected).catch(async (cause: unknown) => {
          throw new Error(`After ${name} ${time} the field says "${await app.written()}", not "${expected}"`, { cause })
        })
        expected = `${name} ${time}`
        await app.write(expected)
        await sleep(Math.random() * 200)
        await end(app)
        if (end === ends["the error page's restart"]) {
          await app.app.loaded(1, app.app.process.pid)
          await app.start(draft) // after an error the next start is at home
        } else await app.app.exited
      } finally {
        await app.close()
      }
    }
  await withApp(async (app) => void (await until(async () => (await app.written()) === expected)), home)
  rmSync(home, { recursive: true, force: true })
}

/** Each call of the start fails in turn. */
const failures = async () => {
  const home = mkdtempSync(join(tmpdir(), "corvane-fake-"))
  const [browser, server] = [await launchBrowser(), await startServerProcess()]
  const calls: (keyof BridgeCalls)[] = [
    ...(["getWindowID", "getDefaultServerUrl", "setNativeTranslations", "setBackgroundColor"] as const),
    ...(["consumeInitialDeepLinks", "isOldLayoutEligible", "isFirstLaunchOnboardingPending"] as const),
    ...(["finishFirstLaunchOnboarding", "storeGet", "storeSet", "secretGet", "draftGet"] as const),
    "awaitInitialization",
  ]
  expect(
    calls.every((name) => name in bridgeMembers),
    "An unknown call",
  )
  for (const name of calls) {
    const shell = fakeShell(join(home, name))
    shell.access = { url: server.url, username: "kestrune", password: server.password }
    shell.failures.set(name, "not today")
    const { page, text } = await openPage(browser, shell)
    const isFatal = name === "awaitInitialization"
    await until(async () => /Папки проектов|Новая сессия|Project folders|New session|Что-то/.test(await text()))
    expect((await text()).includes(names.broken) === isFatal, `A failed ${name} gives:\n${await text()}`)
    if (isFatal) expect((await page.locator("textarea").inputValue()).includes("not today"), "The cause isn't shown")
    await page.close()
  }
  await browser.close()
  await server.stop()
  rmSync(home, { recursive: true, force: true })
}

/** `typed` takes how often it ends the application in each way. */
export const appChecks: Record<string, (times?: number) => Promise<void>> = {
  ...{ road, killed, addresses, lost, off, broken, failures, typed },
}

if (import.meta.main) {
  const [given, times] = [process.argv.slice(2), process.argv.slice(2).map(Number).find(Boolean)]
  const wanted = given.filter((word) => !Number(word))
  for (const [name, check] of Object.entries(appChecks)) {
    if (wanted.length && !wanted.includes(name)) continue
    const started = performance.now()
    try {
      await check(times)
      console.log(`passed  ${name}  ${((performance.now() - started) / 1000).toFixed(1)} s`)
    } catch (error) {
      process.exitCode = 1
      console.log(`FAILED  ${name}`, error)
    }
  }
  process.exit()
}

import { join } from "node:path"
import { afterAll, expect, test } from "vitest"
import type { BridgeCalls } from "../../contract/bridge.ts"
import { openPage } from "../drivers/app.ts"
import { errorPage, framedPage } from "../drivers/screens/window.ts"
import { launchBrowser } from "../drivers/serve-page.ts"
import { startServerProcess } from "../drivers/server-process.ts"
import { fakeShell } from "../fakes/bridge.ts"
import { home } from "../setup/home.ts"

const browser = await launchBrowser()
const server = await startServerProcess()
afterAll(() => Promise.all([browser.close(), server.stop()]))

const openWithout = (call: keyof BridgeCalls) => {
  const shell = fakeShell(join(home, call))
  shell.access = { url: server.url, username: "kestrune", password: server.password }
  shell.failures.set(call, "not today")
  return openPage(browser, shell)
}

test.each<keyof BridgeCalls>([
  "getWindowID",
  "getDefaultServerUrl",
  "setNativeTranslations",
  "setBackgroundColor",
  "consumeInitialDeepLinks",
  "isOldLayoutEligible",
  "isFirstLaunchOnboardingPending",
  "finishFirstLaunchOnboarding",
  "storeGet",
  "storeSet",
  "secretGet",
  "draftGet",
])("the page starts although %s fails", async (call) => {
  const page = await openWithout(call)
  await framedPage(page).or(errorPage(page)).first().waitFor()
  expect(await errorPage(page).isVisible()).toBe(false)
  await page.close()
})

test("without its server's address the page says why it can't start", async () => {
  const page = await openWithout("awaitInitialization")
  await errorPage(page).waitFor()
  expect(await page.getByRole("textbox").inputValue()).toContain("not today")
})

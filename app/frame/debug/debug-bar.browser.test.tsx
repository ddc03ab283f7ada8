import { createSignal, Show } from "solid-js"
import { expect, it, vi } from "vitest"
import { page } from "vitest/browser"
import { renderApplication } from "../../../testkit/drivers/render-application.tsx"
import { DebugBar } from "./debug-bar.tsx"

const figure = (name: string) => Number.parseInt(document.querySelector(`[data-figure=${name}] b`)?.textContent ?? "")
const nextFrame = () => new Promise(requestAnimationFrame)

it("shows a long task, turns the page, and leaves nothing running", async () => {
  await page.viewport(1280, 600)
  const [shown, setShown] = createSignal(true)
  renderApplication({ inside: () => <Show when={shown()}>{<DebugBar />}</Show> })
  await expect.poll(() => figure("fps")).toBeGreaterThan(0)
  setTimeout(() => {
    for (const end = performance.now() + 300; performance.now() < end;);
  })
  await expect.poll(() => figure("long")).toBeGreaterThanOrEqual(245)
  await expect.poll(() => figure("frame")).toBeGreaterThanOrEqual(250)
  await page.getByRole("button", { name: "Direction: Left to right" }).click()
  await expect.poll(() => document.dir).toBe("rtl")

  const disconnect = vi.spyOn(PerformanceObserver.prototype, "disconnect")
  const clear = vi.spyOn(window, "clearInterval")
  setShown(false)
  expect([disconnect.mock.calls.length, clear.mock.calls.length]).toEqual([3, 1])
  await nextFrame()
  const frames = vi.spyOn(window, "requestAnimationFrame")
  await nextFrame()
  await nextFrame()
  expect(frames).toHaveBeenCalledTimes(2)
})

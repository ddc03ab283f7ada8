import { expect, it } from "vitest"
import { createGlide } from "./glide.ts"

it("rows begin to move from where they were seen, also when they are moved again on the way", async () => {
  const list = document.createElement("div")
  // as the build writes a time
  list.style.cssText = "position: relative; --time-panel: .4s; --ease: linear"
  const row = (key: string, top: number) => {
    const element = document.createElement("div")
    element.dataset.timelineKey = key
    element.style.cssText = `position: absolute; top: ${top}px`
    list.append(element)
    return element
  }
  document.body.append(list)
  const top = (element: Element) => element.getBoundingClientRect().top - list.getBoundingClientRect().top
  const answer = row("answer", 300)
  const glide = createGlide(() => list)
  glide.begin()
  answer.style.top = "200px"
  const result = row("result", 250)
  glide.go()
  expect([top(answer), top(result)]).toEqual([300, 350])
  await expect.poll(() => top(answer)).toBeLessThan(280)
  const seen = top(answer)
  answer.style.top = "100px"
  glide.go()
  expect(Math.abs(top(answer) - seen)).toBeLessThan(20)
  await expect.poll(() => top(answer)).toBe(100)
})

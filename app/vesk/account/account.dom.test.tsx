import { render, screen } from "@solidjs/testing-library"
import { expect, test } from "vitest"
import { LanguageProvider } from "../../i18n/language.tsx"
import { createPlatform, PlatformProvider } from "../../platform/platform.ts"
import { CorvaneAccountCredits } from "./credits-card.tsx"
import { accountEmail, shortAccountID } from "./profile.ts"

test.each([
  [{ identity: "a@b.c" }, "a@b.c", undefined],
  [{ identity: "0123456789", email: "a@b" }, undefined, "0123456789"],
  [{ identity: "0123456789a", email: "a@b.c" }, "a@b.c", "01234567…"],
  [{ email: "a b@c.d" }, undefined, undefined],
])("the account %j", (data, email, id) => expect([accountEmail(data), shortAccountID(data)]).toEqual([email, id]))

test.each([
  [{ left: 250, total: 1000 }, /^250 of 1,000 credits25% leftUsed: 750 credits/, "25"],
  [{ left: 1200, total: 1000 }, /^1,200 of 1,000 credits100% leftUsed: 0 credits/, "100"],
  [{ left: 0, total: 1000 }, /^0 of 1,000 credits0% left/, "0"],
  [{ left: 40, plan: "PRO" }, /^40 creditsPRO plan/, undefined],
  [{}, /available/, undefined],
])("the credits %j", (figures, text, percent) => {
  const state = { data: { ...figures, modelSpending: [] }, updated: 1, loading: false, stale: false, revision: 0 }
  render(() => (
    <PlatformProvider value={createPlatform({})}>
      <LanguageProvider locale="en">
        <CorvaneAccountCredits credits={{ state }} />
      </LanguageProvider>
    </PlatformProvider>
  ))
  expect(screen.getByRole("status").textContent).toMatch(text)
  expect(screen.queryByRole("meter")?.getAttribute("aria-valuenow")).toBe(percent)
})

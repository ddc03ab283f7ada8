import { render } from "@solidjs/testing-library"
import { createSignal } from "solid-js"
import { expect, test } from "vitest"
import { pluralCategory, resolveTemplate, UiI18nProvider, useI18n } from "./i18n.tsx"

test.for([
  ["Install {{version}}", { version: "1.2.3" }, "Install 1.2.3"],
  ["Install {{ version }}", { version: 0 }, "Install 0"],
  ["Install {{version}}", {}, "Install "],
  ["Install {{version}}", undefined, "Install {{version}}"],
  ["{{constructor}}{{a}}", { a: "{{b}}", b: "no" }, "{{b}}"],
  ["{{}} {{a}}", { a: null }, "{{}} null"],
] as const)("%s with %o reads %s", ([text, params, result]) => {
  expect(resolveTemplate(text, params)).toBe(result)
})

test("counts take the plural category of their language, unknown languages the English one", () => {
  const categories = (locale: string) => [0, 1, 2, 5, 21, 1.5].map((count) => pluralCategory(locale, count))
  expect(categories("ru")).toEqual(["many", "one", "few", "many", "one", "other"])
  expect(categories("en")).toEqual(["other", "one", "other", "other", "other", "other"])
  expect(categories("xx")).toEqual(categories("en"))
})

test("texts come from the nearest provider and follow it; without one they are English", () => {
  const Close = () => {
    const text = useI18n()
    return <p>{`${text.locale()}: ${text.t("ui.common.close")} ${text.t("ui.nothing" as "ui.common.close")}`}</p>
  }
  const [locale, setLocale] = createSignal("de")
  const value = { locale, t: (key: string) => `<${key}>`, plural: (key: string) => key }
  const { container } = render(() => (
    <>
      <Close />
      <UiI18nProvider value={value}>
        <Close />
      </UiI18nProvider>
    </>
  ))
  const texts = () => [...container.querySelectorAll("p")].map((each) => each.textContent)
  expect(texts()).toEqual(["en: Close ui.nothing", "de: <ui.common.close> <ui.nothing>"])
  setLocale("ar")
  expect(texts()[1]).toMatch(/^ar:/)
})

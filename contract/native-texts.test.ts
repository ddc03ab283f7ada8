import { expect, test } from "vitest"
import { DESKTOP_NATIVE_ENGLISH, detectDesktopNativeLocale, isNativeTranslationBundle } from "./native-texts.ts"

test.for([
  [["nb-NO"], "no"],
  [["nn"], "no"],
  [["pt-PT"], "br"],
  [["zh-CN"], "zh"],
  [["zh-HK"], "zht"],
  [["fr-CA"], "fr"],
  [["sr-Latn-RS", "pa-IN", "not a tag", "uz"], "uz"],
  [["sr-Latn"], "en"],
  [[], "en"],
] as const)("who prefers %o reads %s", ([tags, locale]) => {
  expect(detectDesktopNativeLocale(tags)).toBe(locale)
})

test("the shell takes only a whole set of texts in a known language", () => {
  const messages = DESKTOP_NATIVE_ENGLISH
  const { "desktop.menu.app": app, ...fewer } = messages
  expect(isNativeTranslationBundle({ locale: "de", messages })).toBe(true)
  for (const bundle of [
    null,
    [],
    { locale: "xx", messages },
    { locale: "toString", messages },
    { locale: "de", messages: fewer },
    { locale: "de", messages: { ...messages, "desktop.other": "" } },
    { locale: "de", messages: { ...fewer, "desktop.other": app } },
    { locale: "de", messages: { ...messages, "desktop.menu.app": 1 } },
    { locale: "de", messages: { ...messages, "desktop.menu.app": "а".repeat(40_000) } },
  ])
    expect(isNativeTranslationBundle(bundle)).toBe(false)
})

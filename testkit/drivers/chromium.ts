import { chromium, type Browser } from "playwright"
import { findBrowser } from "../../desktop/browser.ts"

/**
 * Without the menus of the address bar: each window would load them as two more pages, which costs more than most tests.
 * The browser heeds only the last such list, so it repeats what matters here of Playwright's own.
 */
export const withoutFeatures = (...more: string[]) => {
  const own = ["HttpsUpgrades", "LensOverlay", "MediaRouter", "OptimizationHints", "PaintHolding", "PreconnectToSearch"]
  return `--disable-features=${["WebUIOmniboxPopup", "WebUIOmniboxAimPopup", ...own, ...more].join(",")}`
}

/** The installed browser, without a window, for checks and benches that drive a page. */
export const launchChromium = (): Promise<Browser> =>
  chromium.launch({ executablePath: findBrowser(), args: ["--disable-gpu", withoutFeatures()] })

import { chromium, type Browser } from "playwright"
import { findBrowser } from "../../desktop/browser.ts"

/** The installed browser, without a window, for checks and benches that drive a page. */
export const launchChromium = (): Promise<Browser> =>
  chromium.launch({ executablePath: findBrowser(), args: ["--disable-gpu"] })

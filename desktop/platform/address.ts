import { pageOrigin, schemeOrigin } from "../../contract/origins.ts"

const move = (from: string, to: string) => (url: string) =>
  url === from || url.startsWith(`${from}/`) ? to + url.slice(from.length) : url

/** "qv://renderer/…" as the browser knows it. Other addresses stay. */
export const toBrowser = move(schemeOrigin, pageOrigin)
export const fromBrowser = move(pageOrigin, schemeOrigin)

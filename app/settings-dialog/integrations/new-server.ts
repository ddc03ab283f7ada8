// The rules of the form that adds an MCP server.
import { LOOPBACK_HOSTS } from "../../../contract/pelk.ts"

export const longestServerName = 48

type Checked =
  | { readonly name: string; readonly url: string }
  | { readonly problem: "nameInvalid" | "duplicate" | "urlInvalid" }

export const checkNewServer = (typed: { name: string; url: string }, isTaken: (name: string) => boolean): Checked => {
  const name = typed.name.trim()
  const isName = /^[A-Za-z0-9][\w-]*$/.test(name) && name.length <= longestServerName
  if (!isName || name === "constructor" || name === "prototype") return { problem: "nameInvalid" }
  if (isTaken(name)) return { problem: "duplicate" }
  const url = URL.parse(typed.url.trim())
  const isSafe = url?.protocol === "https:" || (url?.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname))
  if (!isSafe || url.username || url.password || /[{}]/.test(url.host)) return { problem: "urlInvalid" }
  // the configuration would put a variable or a file in place of "{env:…}" and "{file:…}"
  return { name, url: url.href.replace(/[{}]/g, encodeURIComponent) }
}

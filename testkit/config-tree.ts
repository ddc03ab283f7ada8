import { cpSync } from "node:fs"
import { join } from "node:path"
import { home } from "./home.ts"

/** Configuration of every kind, copied into the throw-away home: `home/config` becomes the user's own. */
export const configTree = () => {
  const tree = join(home, "tree")
  cpSync(join(import.meta.dirname, "config-tree"), tree, { recursive: true })
  cpSync(join(tree, "home"), home, { recursive: true })
  return tree
}

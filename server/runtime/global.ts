import { Context, Layer } from "effect"
import { directories, home } from "./directories.ts"
import { makeGlobalNode } from "./node.ts"

/** The server's directories, fixed and made when this file loads; only `home` is read on each access. */
export class Global extends Context.Service<Global, typeof directories & { readonly home: string }>()(
  "@kestrune/Global",
) {
  /** For code outside services. */
  static readonly directories: Global["Service"] = {
    ...directories,
    get home() {
      return home()
    },
  }
}

export const globalNode = makeGlobalNode({
  service: Global,
  implementation: Layer.succeed(Global, Global.directories),
})

import { getFilename } from "../../../contract/file-name.ts"
import type { ServerContext } from "../../sync/global.ts"
import type { Disk } from "./search.ts"

export const diskOf = ({ sdk }: Pick<ServerContext, "sdk">): Disk => ({
  async list(directory) {
    const { data } = await sdk.api.file.list({ location: { directory } })
    return data.map(({ path, type }) => ({ name: getFilename(path), type }))
  },
  create: (directory) => sdk.api.file.create({ location: { directory } }),
  async find({ directory, ...query }, signal) {
    return (await sdk.api.file.find({ location: { directory }, ...query }, { signal })).data.map(({ path }) => path)
  },
})

// What a browser's pages ask to have saved. It arrives in a folder of ours, and goes on from there when it is whole.
import { constants, copyFile, mkdir, rm } from "node:fs/promises"
import { join, parse } from "node:path"
import { getFilename } from "../../contract/file-name.ts"
import type { Session } from "./protocol.ts"

/** Gives what is done with the finished file, or nothing to refuse the download. */
type Decide = (download: {
  url: string
  name: string
  cancel(): void
}) => ((file: string) => Promise<unknown>) | undefined

export const handleDownloads = async (root: Session, folder: string, decide: Decide) => {
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const wanted = new Map<string, ReturnType<Decide>>()
  root.on("Browser.downloadWillBegin", ({ guid, url, suggestedFilename: name }) => {
    const cancel = () => root.tell("Browser.cancelDownload", { guid })
    wanted.set(guid, decide({ url, name, cancel }))
    if (!wanted.get(guid)) cancel()
  })
  const finish = async (file: string, keep: ReturnType<Decide>) => {
    await keep?.(file)
    await rm(file, { force: true }) // a refused one may have been faster than its cancel
  }
  root.on("Browser.downloadProgress", ({ guid, state }) => {
    if (state === "inProgress") return
    finish(join(folder, guid), state === "completed" ? wanted.get(guid) : undefined).catch((error: unknown) =>
      console.error("A download could not be saved", error),
    )
    wanted.delete(guid)
  })
  await root.send("Browser.setDownloadBehavior", {
    behavior: "allowAndName",
    downloadPath: folder,
    eventsEnabled: true,
  })
}

/** Copies the file under the name's last segment, and never over another: the second "a.txt" is "a (1).txt". */
const saveBeside = async (file: string, folder: string, wanted: string): Promise<string> => {
  await mkdir(folder, { recursive: true })
  const { name, ext } = parse(getFilename(wanted).replace(/^\.*$/, "download"))
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy ? `${name} (${copy})${ext}` : name + ext)
    try {
      await copyFile(file, path, constants.COPYFILE_EXCL)
      return path
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error
    }
  }
}

/** An application's window saves only what its page has made itself. */
export const ownDownloads =
  (folder: () => string): Decide =>
  ({ url, name }) =>
    /^(data|blob):/.test(url) ? (file) => saveBeside(file, folder(), name) : undefined

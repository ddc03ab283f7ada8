// The service's jobs, as the page sees them.
import { LOOPBACK_HOSTS } from "../../../contract/pelk.ts"
import type { StudioAsset, StudioJob } from "../../../contract/studio.ts"
import { isIdentifier, number, record, records, text, type Fields } from "./fields.ts"
import { isOnStudioSite } from "./site.ts"

export type LocatedAsset = StudioAsset & { url: string }

export const normalizeStudioJob = (job: Fields): StudioJob | undefined => {
  if (!isIdentifier(job.job_id)) return undefined
  const params = record(job.params)
  const model = text(params.pick) || text(params.model_pick) || text(params.model)
  const aspect = text(params.aspect)
  const seconds = number(params.seconds)
  return {
    id: job.job_id,
    kind: text(job.kind).slice(0, 40),
    model: (text(job.model_title) || text(job.model)).slice(0, 140),
    prompt: (text(params.prompt) || text(job.prompt)).slice(0, 4000),
    settings: { ...(model && { model }), ...(aspect && { aspect }), ...(seconds !== undefined && { seconds }) },
    state: stateOf(text(job.state) || text(job.status)),
    pollAfter: Math.min(30, Math.max(2, number(job.poll_after_s) ?? 4)),
    assets: studioAssets(job).map(({ url: _, ...asset }) => asset),
  }
}

const stateOf = (state: string): StudioJob["state"] => {
  if (["done", "completed"].includes(state)) return "done"
  return ["queued", "running", "pending", "processing"].includes(state) ? "pending" : "failed"
}

export const studioAssets = (job: Fields): LocatedAsset[] => {
  const files = records(job.files).map(({ url }) => url)
  const addresses: unknown[] = files.length ? files : Array.isArray(job.outputs) ? job.outputs : []
  return addresses.slice(0, 12).flatMap((address, index) => {
    const url = URL.parse(text(address))
    const isSafe = url?.protocol === "https:" || (url?.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname))
    if (!url || !isSafe || url.username || url.password) return []
    const kind = /\.(mp4|webm|mov|m4v)$/i.test(url.pathname) ? "video" : "image"
    const name = url.pathname.split("/").at(-1)!
    return { index, name, url: url.href, kind, editable: kind === "image" && isOnStudioSite(url.href) }
  })
}

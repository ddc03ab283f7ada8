// What the shell answers the page about the maker's media studio.

export type StudioKind = "image" | "video"

/** "access": the site asks for a user name and password. */
export type StudioViewStatus = "loading" | "access" | "ready" | "unavailable"

export interface StudioAsset {
  /** Its position in the job, by which it is asked for. */
  index: number
  name: string
  kind: StudioKind
  /** It can be the reference of a further order. */
  editable: boolean
}

export interface StudioJob {
  id: string
  kind: string
  model: string
  prompt: string
  settings: { model?: string; aspect?: string; seconds?: number }
  state: "done" | "pending" | "failed"
  /** Seconds. */
  pollAfter: number
  assets: StudioAsset[]
}

export interface StudioCapabilities {
  aspects: string[]
  acceptsReference?: boolean
  needsReference?: boolean
  seconds?: { values: number[]; default?: number }
  sound?: boolean
}

export interface StudioModel extends StudioCapabilities {
  id: string
  /** What an order names; the older form of the catalogue has none. */
  model?: string
  /** The power of the account that is charged. */
  power: string
  label: string
  /** By locale. */
  titles?: Record<string, string>
  description?: Record<string, string>
  maker?: string
  icon?: string
  priceTier?: string
  nsfw?: true
}

export interface StudioCatalog {
  models: StudioModel[]
  default?: string
}

import { createSignal } from "solid-js"
import type { StudioOwner } from "../../contract/studio.ts"

/** For whom the maker's studio is open in this application. */
export const [studioOwner, setStudioOwner] = createSignal<StudioOwner>({ owner: null, isOpen: false })

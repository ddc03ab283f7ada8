import { For, Show } from "solid-js"
import type { ToolState } from "../../../contract/message.ts"
import { useI18n } from "../../ui/i18n.tsx"
import { Icon$1 } from "../../ui/icons/icon.tsx"
import { listOf, metadataOf } from "./rows/tool-call.ts"
import "./studio-results.css"

const longestLink = 8192

/** Only secure addresses without credentials. */
const studioLinks = (files: unknown): string[] =>
  listOf(files).flatMap((file) => {
    const url = typeof file === "string" && file.length <= longestLink ? URL.parse(file) : null
    return url?.protocol === "https:" && !url.username && !url.password ? [url.href] : []
  })

/** The pictures and files that a call of the studio has made. */
export const StudioResults = (props: { state: ToolState }) => {
  const ui = useI18n()
  const attachments = () => (props.state.status === "completed" && props.state.attachments) || []
  const images = () => attachments().filter(({ url }) => /^data:image\/(png|jpeg|webp|gif);base64,/i.test(url))
  const links = () =>
    props.state.status === "completed" ? studioLinks(metadataOf(props.state).corvaneStudioFiles) : []
  const label = (index: number) => `${ui.t("ui.common.file")} ${index + 1}`
  return (
    <Show when={images().length || links().length}>
      <div data-component="studio-results">
        <For each={images()}>{(image, index) => <img src={image.url} alt={label(index())} loading="lazy" />}</For>
        <For each={links()}>
          {(link, index) => (
            <a href={link} target="_blank" rel="noopener noreferrer">
              {label(index())}
              <Icon$1 name="square-arrow-top-right" size="small" />
            </a>
          )}
        </For>
      </div>
    </Show>
  )
}

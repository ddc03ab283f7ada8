import { For, Show } from "solid-js"
import { useI18n } from "../../ui/i18n.tsx"
import { FirstIcon } from "../../ui/icons/icon.tsx"
import { listOf } from "./rows/tool-call.ts"
import "./call-results.css"

const longestLink = 8192

/** Only secure addresses without credentials. */
const studioLinks = (files: unknown): string[] =>
  listOf(files).flatMap((file) => {
    const url = typeof file === "string" && file.length <= longestLink ? URL.parse(file) : null
    return url?.protocol === "https:" && !url.username && !url.password ? [url.href] : []
  })

/** The pictures that a call has made, and the studio's files. */
export const CallResults = (props: {
  attachments: ReadonlyArray<{ readonly url: string }> | undefined
  studioFiles?: unknown
}) => {
  const ui = useI18n()
  const images = () =>
    (props.attachments ?? []).filter(({ url }) => /^data:image\/(png|jpeg|webp|gif);base64,/i.test(url))
  const links = () => studioLinks(props.studioFiles)
  const label = (index: number) => `${ui.t("ui.common.file")} ${index + 1}`
  return (
    <Show when={images().length || links().length}>
      <div data-component="call-results">
        <For each={images()}>{(image, index) => <img src={image.url} alt={label(index())} loading="lazy" />}</For>
        <For each={links()}>
          {(link, index) => (
            <a href={link} target="_blank" rel="noopener noreferrer">
              {label(index())}
              <FirstIcon name="square-arrow-top-right" size="small" />
            </a>
          )}
        </For>
      </div>
    </Show>
  )
}

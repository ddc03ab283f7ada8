import { Show } from "solid-js"
import { build } from "../../../contract/build.ts"
import { Tag } from "../../ui/status/tag.tsx"

/** Tells a build for trying from a release, which shows nothing. */
export const ChannelIndicator = () => (
  <Show when={build.channel !== "prod"}>
    <Tag translate="no">{build.channel.toUpperCase()}</Tag>
  </Show>
)

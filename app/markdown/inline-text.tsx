import { Index, Show } from "solid-js"

const set = /(`[^`\n]+`|\*\*(?=\S).+?(?<=\S)\*\*)/

/** A short text whose code and stresses are set as such, where no document fits: in a button, for example. */
export const InlineText = (props: { text: string }) => (
  <Index each={props.text.split(set)}>
    {(piece, at) => (
      <Show when={at % 2} fallback={piece()}>
        {piece().startsWith("`") ? <code>{piece().slice(1, -1)}</code> : <b>{piece().slice(2, -2)}</b>}
      </Show>
    )}
  </Index>
)

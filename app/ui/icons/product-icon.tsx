import { Show } from "solid-js"
import { FirstIcon, type FirstIconName } from "./icon.tsx"
import "./product-icon.css"

/** The products' own marks, on the kit's grid of 16. The kit has all other glyphs. */
const glyphs = {
  "product-chat":
    "M4 2.75h8a1.75 1.75 0 0 1 1.75 1.75v4.75A1.75 1.75 0 0 1 12 11H8l-3 2.5V11H4a1.75 1.75 0 0 1-1.75-1.75V4.5A1.75 1.75 0 0 1 4 2.75zM5.25 5.75h5.5M5.25 8.1h3.25",
  "product-code": "M4.9 4.9 1.9 8l3 3.1M11.1 4.9l3 3.1-3 3.1M9.1 3.25l-2.2 9.5",
  "product-studio":
    "M8 3.25H4A1.75 1.75 0 0 0 2.25 5v6.5A1.75 1.75 0 0 0 4 13.25h7.5a1.75 1.75 0 0 0 1.75-1.75V8.75M2.5 11.25l3.25-3.25 5.25 5.1M12 1.75q.3 2.2 2.5 2.5-2.2.3-2.5 2.5-.3-2.2-2.5-2.5 2.2-.3 2.5-2.5z",
  "studio-video":
    "M4 3.25h8A1.75 1.75 0 0 1 13.75 5v6A1.75 1.75 0 0 1 12 12.75H4A1.75 1.75 0 0 1 2.25 11V5A1.75 1.75 0 0 1 4 3.25zM6.75 6l3.25 2-3.25 2z",
}

export type ProductIconName = keyof typeof glyphs | FirstIconName

const isGlyph = (name: ProductIconName): name is keyof typeof glyphs => Object.hasOwn(glyphs, name)

export const CorvaneProductIcon = (props: { name: ProductIconName }) => (
  <Show when={isGlyph(props.name) && glyphs[props.name]} fallback={<FirstIcon name={props.name as FirstIconName} />}>
    {(drawing) => (
      <svg data-component="product-icon" viewBox="0 0 16 16" aria-hidden="true">
        <path d={drawing()} />
      </svg>
    )}
  </Show>
)

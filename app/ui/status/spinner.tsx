import { For, type ComponentProps } from "solid-js"
import "./spinner.css"

const corners = new Set([0, 3, 12, 15])
const inner = new Set([5, 6, 9, 10])

// drawn once, so that all spinners of a page beat together
const squares = Array.from({ length: 16 }, (_, index) => ({
  x: (index % 4) * 4,
  y: Math.floor(index / 4) * 4,
  style: corners.has(index)
    ? { opacity: 0 }
    : {
        animation: `${inner.has(index) ? "pulse-opacity" : "pulse-opacity-dim"} ${1 + Math.random()}s ease-in-out ${Math.random() * 1.5}s infinite both`,
      },
}))

export const Spinner = (props: ComponentProps<"svg">) => (
  <svg aria-hidden="true" {...props} data-component="spinner" viewBox="0 0 15 15" fill="currentColor">
    <For each={squares}>
      {(square) => <rect x={square.x} y={square.y} width="3" height="3" rx="1" style={square.style} />}
    </For>
  </svg>
)

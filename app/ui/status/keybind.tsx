import { For, splitProps, type JSX } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import "./keybind.css"

interface KeybindV2Props extends Omit<JSX.HTMLAttributes<HTMLSpanElement>, "class" | "classList">, ClassProps {
  /** The labels of the keys, already in the words of the user's system. */
  keys: readonly string[]
  variant?: "neutral" | "ghost" | "ghost-muted" | undefined
}

export const KeybindV2 = (props: KeybindV2Props) => {
  const [own, rest] = splitProps(props, ["keys", "variant", "class", "classList"])
  return (
    <span {...rest} data-component="keybind-v2" data-variant={own.variant ?? "neutral"} classList={classesOf(own)}>
      <For each={own.keys}>
        {(key) => (
          <span data-slot="keybind-v2-key">
            <span data-slot="keybind-v2-label">{key}</span>
          </span>
        )}
      </For>
    </span>
  )
}

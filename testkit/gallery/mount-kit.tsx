import { render } from "@solidjs/testing-library"
import type { ComponentProps, JSX } from "solid-js"
import { Kit } from "./kit.tsx"

/** For tests: a component of the kit with everything around it that it needs. English unless told otherwise. */
export const mountKit = (ui: () => JSX.Element, options: Omit<ComponentProps<typeof Kit>, "children"> = {}) =>
  render(() => (
    <Kit language="en" {...options}>
      {ui()}
    </Kit>
  ))

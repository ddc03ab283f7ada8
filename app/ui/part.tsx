import { splitProps, type Component, type JSX } from "solid-js"
import { classesOf, type ClassProps } from "./class-list.ts"

type Marks = Record<`data-${string}`, string>

/**
 * A component of the headless kit with the attributes that style sheets and other code select on. All of its own
 * properties reach it, and the caller's `class` joins the `classList`.
 */
export const part = <Part extends (props: never) => JSX.Element>(primitive: Part, marks: Marks): Part => {
  const Primitive = primitive as unknown as Component<ClassProps>
  const Marked: Component<ClassProps> = (props) => {
    const [own, rest] = splitProps(props, ["class", "classList"])
    return <Primitive {...rest} {...marks} classList={classesOf(own)} />
  }
  return Marked as unknown as Part
}

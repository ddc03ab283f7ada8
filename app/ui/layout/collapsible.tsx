import { Collapsible as Primitive } from "@kobalte/core/collapsible"
import { splitProps, type ComponentProps } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import { FirstIcon } from "../icons/icon.tsx"
import { part } from "../part.tsx"
import "./collapsible.css"

type RootProps = Omit<ComponentProps<typeof Primitive<"div">>, keyof ClassProps> &
  ClassProps & { variant?: string | undefined }

const CollapsibleRoot = (props: RootProps) => {
  const [own, rest] = splitProps(props, ["variant", "class", "classList"])
  return (
    <Primitive
      data-component="collapsible"
      data-variant={own.variant ?? "normal"}
      classList={classesOf(own)}
      {...rest}
    />
  )
}

type TriggerProps = Omit<ComponentProps<typeof Primitive.Trigger<"button">>, keyof ClassProps> & ClassProps

const CollapsibleTrigger = (props: TriggerProps) => {
  const [own, rest] = splitProps(props, ["class", "classList"])
  return <Primitive.Trigger data-slot="collapsible-trigger" classList={classesOf(own)} {...rest} />
}

const CollapsibleArrow = (props: ComponentProps<"div">) => (
  <div {...props} data-slot="collapsible-arrow">
    <span data-slot="collapsible-arrow-icon">
      <FirstIcon name="chevron-down" size="small" />
    </span>
  </div>
)

export const Collapsible = Object.assign(CollapsibleRoot, {
  Trigger: CollapsibleTrigger,
  Content: part(Primitive.Content, { "data-slot": "collapsible-content" }),
  Arrow: CollapsibleArrow,
})

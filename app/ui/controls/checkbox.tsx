import { Checkbox as Primitive } from "@kobalte/core/checkbox"
import { Show, splitProps, type ComponentProps, type JSX } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import { FirstIcon } from "../icons/icon.tsx"
import "./checkbox.css"

type CheckboxProps = Omit<ComponentProps<typeof Primitive<"div">>, "children" | keyof ClassProps> &
  ClassProps & {
    children?: JSX.Element
    hideLabel?: boolean | undefined
    description?: JSX.Element
    /** In place of the tick. */
    icon?: JSX.Element
  }

export const Checkbox = (props: CheckboxProps) => {
  const [own, rest] = splitProps(props, ["children", "hideLabel", "description", "icon", "class", "classList"])
  return (
    <Primitive {...rest} data-component="checkbox" classList={classesOf(own)}>
      <Primitive.Input data-slot="checkbox-checkbox-input" />
      <Primitive.Control data-slot="checkbox-checkbox-control">
        <Primitive.Indicator data-slot="checkbox-checkbox-indicator">
          {own.icon ?? <FirstIcon name={rest.indeterminate ? "dash" : "check"} size="small" />}
        </Primitive.Indicator>
      </Primitive.Control>
      <div data-slot="checkbox-checkbox-content">
        <Show when={own.children}>
          {(label) => (
            <Primitive.Label data-slot="checkbox-checkbox-label" classList={{ "sr-only": own.hideLabel }}>
              {label()}
            </Primitive.Label>
          )}
        </Show>
        <Show when={own.description}>
          {(description) => (
            <Primitive.Description data-slot="checkbox-checkbox-description">{description()}</Primitive.Description>
          )}
        </Show>
        <Primitive.ErrorMessage data-slot="checkbox-checkbox-error" />
      </div>
    </Primitive>
  )
}

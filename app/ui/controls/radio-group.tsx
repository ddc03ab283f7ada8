import { RadioGroup as RadioPrimitive } from "@kobalte/core/radio-group"
import { SegmentedControl as Primitive } from "@kobalte/core/segmented-control"
import { For, Show, splitProps, type ComponentProps, type JSX, type ParentProps } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import "./radio-group.css"

type RadioGroupProps<Option> = Omit<
  ComponentProps<typeof Primitive<"div">>,
  "value" | "defaultValue" | "onChange" | "onSelect" | "children" | keyof ClassProps
> &
  ClassProps & {
    options: readonly Option[]
    current?: Option | undefined
    defaultValue?: Option | undefined
    /** An option's key; without it the option as text. */
    value?: ((option: Option) => string) | undefined
    label?: ((option: Option) => JSX.Element) | undefined
    onSelect?: ((option: Option | undefined) => void) | undefined
    size?: "small" | "medium" | undefined
    fill?: boolean | undefined
    pad?: string | undefined
  }

/** A few options side by side, one of them chosen. */
export const RadioGroup = <Option,>(props: RadioGroupProps<Option>) => {
  const [own, rest] = splitProps(props, [
    "options",
    "current",
    "defaultValue",
    "value",
    "label",
    "onSelect",
    "size",
    "fill",
    "pad",
    "class",
    "classList",
  ])
  const keyOf = (option: Option) => (own.value ? own.value(option) : String(option))
  const given = (option: Option | undefined) => (option === undefined ? undefined : keyOf(option))
  return (
    <Primitive
      {...rest}
      data-component="radio-group"
      data-size={own.size ?? "medium"}
      data-fill={own.fill ? "" : undefined}
      data-pad={own.pad ?? "normal"}
      classList={classesOf(own)}
      value={given(own.current)}
      defaultValue={given(own.defaultValue)}
      onChange={(key) => own.onSelect?.(own.options.find((option) => keyOf(option) === key))}
    >
      <div role="presentation" data-slot="radio-group-wrapper">
        <Primitive.Indicator data-slot="radio-group-indicator" />
        <div role="presentation" data-slot="radio-group-items">
          <For each={own.options}>
            {(option) => (
              <Primitive.Item value={keyOf(option)} data-slot="radio-group-item" data-value={keyOf(option)}>
                <Primitive.ItemInput data-slot="radio-group-item-input" />
                <Primitive.ItemLabel data-slot="radio-group-item-label">
                  <span class="one-line" data-slot="radio-group-item-control">
                    {own.label ? own.label(option) : String(option)}
                  </span>
                </Primitive.ItemLabel>
              </Primitive.Item>
            )}
          </For>
        </div>
      </div>
    </Primitive>
  )
}

interface Labelled extends ClassProps {
  label?: JSX.Element
  description?: JSX.Element
  hideLabel?: boolean | undefined
}

type RadioGroupV2Props = Omit<ComponentProps<typeof RadioPrimitive<"div">>, keyof Labelled | "children"> &
  Labelled &
  ParentProps

export const RadioGroupV2 = (props: RadioGroupV2Props) => {
  const [own, rest] = splitProps(props, ["label", "description", "hideLabel", "children", "class", "classList"])
  return (
    <RadioPrimitive {...rest} data-component="radio-v2" classList={classesOf(own)}>
      <Show when={own.label}>
        {(label) => (
          <RadioPrimitive.Label data-slot="radio-v2-label" classList={{ "sr-only": own.hideLabel }}>
            {label()}
          </RadioPrimitive.Label>
        )}
      </Show>
      <Show when={own.description}>
        {(description) => (
          <RadioPrimitive.Description data-slot="radio-v2-description">{description()}</RadioPrimitive.Description>
        )}
      </Show>
      <div data-slot="radio-v2-items">{own.children}</div>
      <RadioPrimitive.ErrorMessage data-slot="radio-v2-error" />
    </RadioPrimitive>
  )
}

type RadioItemV2Props = Omit<ComponentProps<typeof RadioPrimitive.Item<"div">>, keyof Labelled | "children"> & Labelled

export const RadioItemV2 = (props: RadioItemV2Props) => {
  const [own, rest] = splitProps(props, ["label", "description", "hideLabel", "class", "classList"])
  return (
    <RadioPrimitive.Item {...rest} data-slot="radio-v2-item" classList={classesOf(own)}>
      <RadioPrimitive.ItemInput data-slot="radio-v2-item-input" />
      <div data-slot="radio-v2-item-control-stack">
        <RadioPrimitive.ItemControl data-slot="radio-v2-item-control">
          <RadioPrimitive.ItemIndicator data-slot="radio-v2-item-indicator" />
        </RadioPrimitive.ItemControl>
      </div>
      <RadioPrimitive.ItemLabel data-slot="radio-v2-item-label" classList={{ "sr-only": own.hideLabel }}>
        <span data-slot="radio-v2-item-text">
          <span data-slot="radio-v2-item-label-text">{own.label}</span>
          <Show when={own.description}>
            {(description) => <span data-slot="radio-v2-item-description">{description()}</span>}
          </Show>
        </span>
      </RadioPrimitive.ItemLabel>
    </RadioPrimitive.Item>
  )
}

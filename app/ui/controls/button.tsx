import { Show, splitProps, type ComponentProps, type JSX } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import { FirstIcon, Icon, type FirstIconName, type IconSize, type SecondIconName } from "../icons/icon.tsx"
import "./button.css"

type BaseProps = Omit<ComponentProps<"button">, "class" | "classList"> & ClassProps

type ButtonSize = "small" | "normal" | "large"

export type ButtonProps = BaseProps & {
  variant?: "primary" | "secondary" | "ghost" | undefined
  size?: ButtonSize | undefined
  icon?: FirstIconName | undefined
}

export const Button = (props: ButtonProps) => {
  const [own, rest] = splitProps(props, ["variant", "size", "icon", "class", "classList", "children"])
  return (
    <button
      type="button"
      {...rest}
      data-component="button"
      data-size={own.size ?? "normal"}
      data-variant={own.variant ?? "secondary"}
      data-icon={own.icon}
      classList={classesOf(own)}
    >
      <Show when={own.icon}>{(name) => <FirstIcon name={name()} size="small" />}</Show>
      {own.children}
    </button>
  )
}

type IconButtonProps = BaseProps & {
  icon: FirstIconName
  variant?: "primary" | "secondary" | "ghost" | undefined
  size?: ButtonSize | undefined
  iconSize?: IconSize | undefined
}

export const IconButton = (props: IconButtonProps) => {
  const [own, rest] = splitProps(props, ["icon", "variant", "size", "iconSize", "class", "classList"])
  return (
    <button
      type="button"
      {...rest}
      data-component="icon-button"
      data-size={own.size ?? "normal"}
      data-variant={own.variant ?? "secondary"}
      data-icon={own.icon}
      classList={classesOf(own)}
    >
      <FirstIcon name={own.icon} size={own.iconSize ?? (own.size === "large" ? "normal" : "small")} />
    </button>
  )
}

export type ButtonV2Variant =
  | "neutral"
  | "ghost"
  | "ghost-muted"
  | "contrast"
  | "outline"
  | "danger"
  | "warning"
  | "loading"

type ButtonV2Props = BaseProps & {
  variant?: ButtonV2Variant | undefined
  size?: ButtonSize | undefined
  icon?: SecondIconName | undefined
}

export const ButtonV2 = (props: ButtonV2Props) => {
  const [own, rest] = splitProps(props, ["variant", "size", "icon", "class", "classList", "children"])
  return (
    <button
      type="button"
      {...rest}
      data-component="button-v2"
      data-size={own.size ?? "normal"}
      data-variant={own.variant ?? "neutral"}
      data-icon={own.icon}
      classList={classesOf(own)}
    >
      <Show when={own.icon}>{(name) => <Icon name={name()} />}</Show>
      {own.children}
    </button>
  )
}

/** A link that looks like a button. */
export const ButtonLinkV2 = (props: Omit<ComponentProps<"a">, "class" | "classList">) => (
  <a {...props} data-component="button-v2" data-size="normal" data-variant="neutral" />
)

type IconButtonV2Props = BaseProps & {
  /** The button's only content, usually an `Icon`. */
  icon: JSX.Element
  variant?: "neutral" | "ghost" | "ghost-muted" | "contrast" | undefined
  size?: ButtonSize | undefined
  /** "pressed" for a button that is switched on. */
  state?: string | undefined
}

export const IconButtonV2 = (props: IconButtonV2Props) => {
  const [own, rest] = splitProps(props, ["icon", "variant", "size", "state", "class", "classList"])
  return (
    <button
      type="button"
      {...rest}
      data-component="icon-button-v2"
      data-size={own.size ?? "normal"}
      data-variant={own.variant ?? "neutral"}
      data-state={own.state}
      classList={classesOf(own)}
    >
      {own.icon}
    </button>
  )
}

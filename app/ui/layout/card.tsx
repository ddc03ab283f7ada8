import { splitProps, type ComponentProps, type JSX } from "solid-js"
import "./card.css"

const accents = {
  normal: undefined,
  error: "var(--v2-state-fg-danger)",
  warning: "var(--icon-warning-active)",
  success: "var(--icon-success-active)",
  info: "var(--icon-info-active)",
}

interface CardProps extends ComponentProps<"div"> {
  variant?: keyof typeof accents | undefined
}

const withAccent = (style: JSX.CSSProperties | string | undefined, accent: string | undefined) => {
  if (!accent) return style
  return typeof style === "string" ? `${style}; --card-accent: ${accent}` : { ...style, "--card-accent": accent }
}

export const Card = (props: CardProps) => {
  const [own, rest] = splitProps(props, ["variant", "style"])
  const variant = () => own.variant ?? "normal"
  return (
    <div
      {...rest}
      data-component="card"
      data-variant={variant()}
      style={withAccent(own.style as CardProps["style"] & (string | JSX.CSSProperties), accents[variant()])}
    />
  )
}

/** The card's text below its title. */
export const CardDescription = (props: ComponentProps<"div">) => <div {...props} data-slot="card-description" />

import { splitProps, type JSX } from "solid-js"
import { classesOf, type ClassProps } from "../class-list.ts"
import sprite from "./provider-icons.svg?url&no-inline"
import { providerIds } from "./provider-ids.ts"

interface ProviderIconProps
  extends Omit<JSX.SvgSVGAttributes<SVGSVGElement>, "id" | "class" | "classList">, ClassProps {
  id?: string | undefined
}

/** A model provider's logo; a neutral drawing for providers that have none here. */
export const ProviderIcon = (props: ProviderIconProps) => {
  const [own, rest] = splitProps(props, ["id", "class", "classList"])
  const id = () => (own.id !== undefined && providerIds.has(own.id) ? own.id : "synthetic")
  return (
    <svg width="16" height="16" aria-hidden="true" {...rest} data-component="provider-icon" classList={classesOf(own)}>
      <use href={`${sprite}#${id()}`} />
    </svg>
  )
}

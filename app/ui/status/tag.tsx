import { splitProps, type ComponentProps } from "solid-js"
import "./tag.css"

interface TagProps extends ComponentProps<"span"> {
  variant?: string | undefined
}

export const Tag = (props: TagProps) => {
  const [own, rest] = splitProps(props, ["variant"])
  return <span {...rest} data-component="tag" data-variant={own.variant ?? "neutral"} />
}

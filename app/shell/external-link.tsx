import { splitProps, type ComponentProps } from "solid-js"
import { usePlatform } from "../platform/platform.ts"
import "./external-link.css"

/** Opens in the user's browser. The window keeps its page. */
export const ExternalLink = (props: Omit<ComponentProps<"a">, "onClick"> & { href: string }) => {
  const { openExternal } = usePlatform()
  const [own, rest] = splitProps(props, ["href"])
  const open = (event: MouseEvent) => {
    if (!openExternal) return
    event.preventDefault()
    openExternal(own.href)
  }
  return (
    <a
      target="_blank"
      rel="noopener noreferrer"
      {...rest}
      data-component="external-link"
      href={/^https?:/i.test(own.href) ? own.href : undefined}
      onClick={open}
    />
  )
}

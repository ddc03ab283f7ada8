/** Tells the address of each link that the user himself presses. Goes to the page as text, into a world of our own. */
export const watchPresses = (page: any, tell: (address: string) => void) => {
  const onPress = (event: any) => {
    const link = event.isTrusted && event.composedPath().find((node: any) => typeof node.href === "string")
    if (link) tell(link.href)
  }
  // on their way down: the page can't keep them from us
  for (const type of ["click", "auxclick"]) page.addEventListener(type, onPress, true)
}

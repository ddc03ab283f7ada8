// Stand-in until F8
import type { JSX } from "solid-js"

export const createChatFileMenu = (_input: { local: () => boolean; openFile: (path: string) => void }) => ({
  resolve: (_value: string, _encoded?: boolean): string | undefined => undefined,
  openFile: (_value: string) => {},
  show: (_event: Event) => {},
  hover: (_event: PointerEvent) => {},
  leave: (_event: PointerEvent) => {},
  Menu: (): JSX.Element => null,
  QuickCopy: (): JSX.Element => null,
})

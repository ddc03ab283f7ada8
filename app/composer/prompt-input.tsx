import { PromptInputComposer } from "./composer.tsx"
import { useComposerController, type ComposerInput } from "./wiring/controller.ts"

/** The composer under a session's timeline. */
export const SessionPromptInput = (props: ComposerInput) => {
  const controller = useComposerController(props)
  return <PromptInputComposer controller={controller} borderUnderlay />
}

import { PromptInputV2Composer } from "./composer.tsx"
import { usePromptInputV2Controller, type ComposerInput } from "./wiring/controller.ts"

/** The composer under a session's timeline. */
export const SessionPromptInput = (props: ComposerInput) => {
  const controller = usePromptInputV2Controller(props)
  return <PromptInputV2Composer controller={controller} borderUnderlay />
}

// The commands that choose model, variant and agent.
import { useLanguage } from "../i18n/language.tsx"
import { createSessionOwnership } from "../session-layout/ownership.ts"
import { useSessionLayout } from "../session-layout/session-layout.ts"
import { useCommand, type CommandOption } from "../settings/command.tsx"
import { useLocal, type Local } from "../state/local.ts"
import { selectedRange, setCursorPosition } from "./editor/caret.ts"
import { useModelsDialog } from "./models-dialog.tsx"

export const withCategory =
  (category: string) =>
  (option: CommandOption): CommandOption => ({ ...option, category })

const findEditor = () => document.querySelector<HTMLElement>('[data-component="prompt-input"]')

export const useComposerCommands = (input: { readonly model?: Local["model"] } = {}): void => {
  const command = useCommand()
  const local = useLocal()
  const { t } = useLanguage()
  const ownership = createSessionOwnership(useSessionLayout().sessionKey)
  const showModels = useModelsDialog()
  const model = input.model ?? local.model

  const chooseModel = () => {
    const before = findEditor()
    const caret = before ? selectedRange(before)?.start : undefined
    const back = () => {
      const editor = findEditor()
      editor?.focus()
      if (editor && caret !== undefined) setCursorPosition(editor, caret)
    }
    void showModels({ model }, () => requestAnimationFrame(back), ownership.capture().current)
  }

  const named = (id: "model.choose" | "model.variant.cycle" | "agent.cycle" | "agent.cycle.reverse") => ({
    id,
    title: t(`command.${id}`),
    description: t(`command.${id}.description`),
  })
  command.register("composer", () => {
    return [
      ...[
        { ...named("model.choose"), keybind: "mod+'", slash: "model", onSelect: chooseModel },
        { ...named("model.variant.cycle"), keybind: "shift+mod+d", onSelect: () => model.variant.cycle() },
      ].map(withCategory(t("command.category.model"))),
      // the mode menu alone leads from one built-in agent to the other
      ...(local.agent.visible()
        ? [
            { ...named("agent.cycle"), keybind: "mod+.", slash: "agent", onSelect: () => local.agent.move(1) },
            { ...named("agent.cycle.reverse"), keybind: "shift+mod+.", onSelect: () => local.agent.move(-1) },
          ]
        : []
      ).map(withCategory(t("command.category.agent"))),
    ]
  })
}

import { useDialog } from "../../../app/ui/dialog-stack.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Окна", "Dialogs", "Fenster", "نوافذ"],
  open: ["Открыть окно", "Open a dialog", "Fenster öffnen", "افتح نافذة"],
})

export const order = 60
export const title = () => say("title")

export default function Dialogs() {
  const dialog = useDialog()
  return (
    <div data-slot="row">
      <button type="button" onClick={() => void dialog.show(() => <p>{say("open")}</p>)}>
        {say("open")}
      </button>
    </div>
  )
}

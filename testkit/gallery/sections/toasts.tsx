import { ButtonV2 } from "../../../app/ui/controls/button.tsx"
import { showToast } from "../../../app/ui/overlays/toast.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Уведомления", "Toasts", "Meldungen", "الإشعارات"],
  published: ["Выложено на пробный адрес", "Published for a trial", "Zur Probe veröffentlicht", "نُشر للتجربة"],
  took: [
    "Сборка заняла 38 секунд.",
    "The build took 38 seconds.",
    "Der Bau dauerte 38 Sekunden.",
    "استغرق البناء 38 ثانية.",
  ],
  open: ["Открыть", "Open", "Öffnen", "فتح"],
  later: ["Позже", "Later", "Später", "لاحقًا"],
  lost: ["Нет связи с сервером", "No connection to the server", "Keine Verbindung zum Server", "لا اتصال بالخادم"],
  retry: [
    "Черновик сохранён, повторим через 10 секунд.",
    "The draft is saved; we try again in 10 seconds.",
    "Der Entwurf ist gespeichert; neuer Versuch in 10 Sekunden.",
    "حُفظت المسودة، وسنعيد المحاولة بعد 10 ثوانٍ.",
  ],
  copied: ["Ссылка скопирована", "Link copied", "Link kopiert", "نُسخ الرابط"],
})

export const order = 70
export const title = () => say("title")

export default function Toasts() {
  return (
    <div data-slot="row">
      <ButtonV2
        data-test="toast-success"
        onClick={() =>
          showToast({
            title: say("published"),
            description: say("took"),
            variant: "success",
            persistent: true,
            actions: [
              { label: say("open"), onClick: () => {} },
              { label: say("later"), onClick: "dismiss" },
            ],
          })
        }
      >
        {say("published")}
      </ButtonV2>
      <ButtonV2
        data-test="toast-error"
        onClick={() =>
          showToast({
            title: say("lost"),
            description: say("retry"),
            variant: "error",
            icon: "warning",
            persistent: true,
          })
        }
      >
        {say("lost")}
      </ButtonV2>
      <ButtonV2 data-test="toast-text" onClick={() => showToast(say("copied"))}>
        {say("copied")}
      </ButtonV2>
    </div>
  )
}

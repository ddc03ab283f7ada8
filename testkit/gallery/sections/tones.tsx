import { For } from "solid-js"
import { samples } from "../language.ts"

const say = samples({
  title: ["Тона", "Tones", "Töne", "الدرجات"],
  desk: ["Стол", "Desk", "Werkbank", "المكتب"],
  sunken: ["Код", "Code", "Code", "الشيفرة"],
  sheet: ["Лист", "Sheet", "Blatt", "الورقة"],
  raised: ["Под рукой", "At hand", "Zur Hand", "في المتناول"],
  ink: ["Включено", "Switched on", "Eingeschaltet", "مفعّل"],
  accent: ["Действие", "Action", "Aktion", "إجراء"],
  success: ["Удалось", "Success", "Gelungen", "نجاح"],
  danger: ["Опасно", "Danger", "Gefahr", "خطر"],
})

const tones = {
  desk: "--surface-desk",
  sunken: "--surface-sunken",
  sheet: "--surface-sheet",
  raised: "--surface-raised",
  ink: "--ink",
  accent: "--accent",
  success: "--state-success",
  danger: "--state-danger",
} as const

export const order = 10
export const title = () => say("title")

export default function Tones() {
  return (
    <div data-slot="tones">
      <For each={Object.keys(tones) as (keyof typeof tones)[]}>
        {(tone) => (
          <figure>
            <div style={{ background: `var(${tones[tone]})` }} />
            <figcaption>{say(tone)}</figcaption>
          </figure>
        )}
      </For>
    </div>
  )
}

import { createSignal, onCleanup } from "solid-js"
import { ButtonV2 } from "../../../app/ui/controls/button.tsx"
import { AnimatedNumber } from "../../../app/ui/status/animated-number.tsx"
import { TextReveal } from "../../../app/ui/status/text-reveal.tsx"
import { TextShimmer } from "../../../app/ui/status/text-shimmer.tsx"
import { TextStrikethrough } from "../../../app/ui/status/text-strikethrough.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Движение", "Motion", "Bewegung", "الحركة"],
  next: ["Дальше", "Next", "Weiter", "التالي"],
  count: ["Считать", "Count", "Zählen", "عدّ"],
  hide: ["Спрятать счётчик", "Hide the counter", "Zähler verbergen", "إخفاء العداد"],
  reading: ["Читаем файлы", "Reading files", "Dateien lesen", "قراءة الملفات"],
  writing: ["Правим афишу", "Editing the programme", "Programm bearbeiten", "تعديل البرنامج"],
  task: ["Поймать ошибку тестом", "Catch the fault with a test", "Fehler mit Test fangen", "التقاط الخطأ باختبار"],
  thinking: ["Думает", "Thinking", "Denkt nach", "يفكر"],
})

export const order = 56
export const title = () => say("title")

export default function Motion() {
  const [done, setDone] = createSignal(false)
  const [number, setNumber] = createSignal(128)
  const [hidden, setHidden] = createSignal(false)
  const [timer, setTimer] = createSignal<ReturnType<typeof setInterval>>()
  const stop = () => {
    clearInterval(timer())
    setTimer()
  }
  const count = () => {
    if (timer()) return stop()
    setTimer(setInterval(() => setNumber((before) => before + 7), 50))
  }
  onCleanup(stop)
  return (
    <div data-slot="row">
      <ButtonV2 size="small" onClick={() => setDone((before) => !before)} data-test="next">
        {say("next")}
      </ButtonV2>
      <ButtonV2 size="small" onClick={count} data-test="count">
        {say("count")}
      </ButtonV2>
      <ButtonV2 size="small" onClick={() => setHidden((before) => !before)} data-test="hide">
        {say("hide")}
      </ButtonV2>
      <TextReveal text={say(done() ? "writing" : "reading")} travel={4} />
      <TextStrikethrough text={say("task")} active={done()} />
      <TextShimmer text={say("thinking")} active={!done()} />
      <span data-test="counter" style={{ display: hidden() ? "none" : undefined }}>
        <AnimatedNumber value={number()} />
      </span>
    </div>
  )
}

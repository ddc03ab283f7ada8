import { createSignal, For } from "solid-js"
import { ButtonV2 } from "../../../app/ui/controls/button.tsx"
import { ResizeHandle } from "../../../app/ui/layout/resize-handle.tsx"
import { ScrollView } from "../../../app/ui/layout/scroll-view.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Прокрутка", "Scrolling", "Scrollen", "التمرير"],
  line: ["Строка", "Line", "Zeile", "سطر"],
  button: ["Кнопка внутри", "A button inside", "Eine Schaltfläche", "زر في الداخل"],
  panel: ["Ширина панели", "Width of the panel", "Breite der Leiste", "عرض اللوحة"],
})

const Lines = (props: { count: number }) => (
  <For each={Array.from({ length: props.count }, (_, index) => index + 1)}>
    {(number) => <p>{`${say("line")} ${number}`}</p>}
  </For>
)

export const order = 54
export const title = () => say("title")

export default function Scrolling() {
  const [width, setWidth] = createSignal(260)
  return (
    <div data-slot="gallery-panels">
      <div data-slot="gallery-panel" style={{ width: `${width()}px` }} data-test="panel">
        <ScrollView data-test="scroll">
          <div>
            <Lines count={4} />
            <ScrollView data-test="nested">
              <div>
                <Lines count={12} />
              </div>
            </ScrollView>
            <ButtonV2 data-test="inside">{say("button")}</ButtonV2>
            <Lines count={30} />
          </div>
        </ScrollView>
        <ResizeHandle
          direction="horizontal"
          size={width()}
          min={160}
          max={400}
          onResize={setWidth}
          aria-label={say("panel")}
        />
      </div>
    </div>
  )
}

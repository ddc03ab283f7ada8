import { createSignal } from "solid-js"
import { SessionFileListV2 } from "../../../app/file-tree/file-list.tsx"
import type { ChangeKinds } from "../../../app/file-tree/tree-model.ts"
import { Markdown } from "../../../app/markdown/markdown.tsx"
import { samples } from "../language.ts"

const say = samples({
  title: ["Как в жизни", "As in real life", "Wie im Leben", "كما في الواقع"],
  answer: [
    "Из 14 файлов запуск замедляют три, больше всех `BookingAvailabilityCalculationServiceImplementation`",
    "Three of 14 files slow the start down, most of all `BookingAvailabilityCalculationServiceImplementation`",
    "Drei von 14 Dateien bremsen den Start, am meisten `BookingAvailabilityCalculationServiceImplementation`",
    "ثلاثة من أصل 14 ملفًا تبطئ البدء. أطولها انتظارًا `BookingAvailabilityCalculationServiceImplementation`",
  ],
  head: [
    "| Файл | До, мс | После, мс | Что изменилось |",
    "| File | Before, ms | After, ms | What has changed |",
    "| Datei | Vorher, ms | Nachher, ms | Was sich geändert hat |",
    "| الملف | قبل، م.ث | بعد، م.ث | ما الذي تغيّر |",
  ],
  change: [
    "Свободные места считаются один раз за запрос, а не для каждого зала заново",
    "Free seats are counted once for each request, not again for each hall",
    "Freie Plätze werden einmal je Anfrage gezählt, nicht für jeden Saal neu",
    "تُحسب المقاعد الشاغرة مرة واحدة لكل طلب، لا لكل قاعة من جديد",
  ],
})

const folder = "server/src/main/java/org/example/cinema/booking"
const files = [
  "availability/BookingAvailabilityCalculationServiceImplementation.java",
  "availability/BookingAvailabilityCalculationServiceImplementationTest.java",
  "availability/Hall.java",
  "availability/Seat.java",
  "payment/PaymentProviderCallbackController.java",
  "payment/Refund.java",
  "Schedule.java",
]
  .map((name) => `${folder}/${name}`)
  .concat(
    ["афиша на неделю.md", "compose.yaml", "docs/how-to-move-a-show-to-another-hall.md", "package-lock.json"],
    ["web/src/halls.ts", "web/src/pages/[city]/[show]/seats.tsx", "web/src/styles.css"],
  )
const kinds: ChangeKinds = new Map(files.map((file, index) => [file, (["mix", "add", "del"] as const)[index % 3]!]))

const log = Array.from({ length: 12 }, (_, index) => {
  const name = files[index % 7]!.replace(/.*\//, "").replace(".java", "")
  return `    at org.example.cinema.booking.${name}.calculate(${name}.java:${118 + index * 7})`
}).join("\n")

const answer = () => `${say("answer")}

${say("head")}
|---|--:|--:|---|
| \`${files[0]}\` | 12 480 | 310 | ${say("change")} |
| \`web/src/halls.ts\` | 1 905 | 44 | ${say("change")} |
| \`compose.yaml\` | 900 | 900 | — |

\`\`\`
java.lang.IllegalStateException: hall 7 has 214 seats, and 215 are taken
${log}
\`\`\``

export const order = 41
export const title = () => say("title")

export default function Content() {
  const [active, setActive] = createSignal(files[0])
  return (
    <>
      <Markdown text={answer()} />
      <div data-slot="gallery-list">
        <SessionFileListV2 files={files} kinds={kinds} active={active()} onFileClick={setActive} />
      </div>
    </>
  )
}

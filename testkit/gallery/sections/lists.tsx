import { createSignal, For, Show } from "solid-js"
import { ProviderIcon } from "../../../app/ui/icons/provider-icon.tsx"
import { providerIds } from "../../../app/ui/icons/provider-ids.ts"
import { List } from "../../../app/ui/layout/list.tsx"
import { slowSource } from "../../fakes/slow-source.ts"
import { samples } from "../language.ts"

const say = samples({
  title: ["Списки", "Lists", "Listen", "القوائم الطويلة"],
  search: ["Найти сессию", "Find a session", "Sitzung suchen", "ابحث عن جلسة"],
  model: ["Найти модель", "Find a model", "Modell suchen", "ابحث عن نموذج"],
  session: ["Сессия", "Session", "Sitzung", "الجلسة"],
  pinned: ["Закреплённые", "Pinned", "Angeheftet", "المثبتة"],
  history: ["История", "History", "Verlauf", "السجل"],
  chosen: ["Выбрано:", "Chosen:", "Gewählt:", "المختار:"],
  add: ["Свой провайдер…", "Your own provider…", "Eigener Anbieter …", "مزود خاص بك…"],
})

const length = Number(new URLSearchParams(location.search).get("rows") ?? 2000)
const rows = Array.from({ length }, (_, index) => ({ id: `row-${index + 1}`, number: index + 1 }))
type Row = (typeof rows)[number]
const titleOf = (row: Row) => `${say("session")} ${row.number}`

const fetchRows = slowSource((query) => rows.filter((row) => titleOf(row).includes(query)), {
  longest: 300,
  fails: (query) => query === "!",
})

const models = [
  { id: "a", name: "Sonnet", provider: { id: "anthropic", name: "Anthropic" } },
  { id: "b", name: "Opus", provider: { id: "anthropic", name: "Anthropic" } },
  { id: "c", name: "Mistral Large", provider: { id: "mistral", name: "Mistral" } },
  { id: "d", name: "Qwen 3 Coder", provider: { id: "alibaba", name: "Alibaba" } },
  { id: "e", name: "Deepseek V3", provider: { id: "deepseek", name: "Deepseek" } },
]

export const order = 52
export const title = () => say("title")

export default function Lists() {
  const [chosen, setChosen] = createSignal<string>()
  const [model, setModel] = createSignal(models[2])
  return (
    <>
      <div data-slot="gallery-fields">
        <div data-slot="gallery-list" data-test="slow-list">
          <List
            items={fetchRows}
            skipFilter={() => true}
            key={(row) => row.id}
            groupBy={(row) => (row.number < 4 ? say("pinned") : say("history"))}
            onSelect={(row, index) => setChosen(`${titleOf(row)} (${index})`)}
            search={{ placeholder: say("search") }}
          >
            {titleOf}
          </List>
        </div>
        <div data-slot="gallery-list" data-test="long-list">
          <List items={rows} key={(row) => row.id} filterKeys={["id"]} search={{ placeholder: say("search") }}>
            {titleOf}
          </List>
        </div>
        <div data-slot="gallery-list">
          <List
            items={models}
            key={(each) => each.id}
            current={model()}
            filterKeys={["name", "provider.name"]}
            groupBy={(each) => each.provider.name}
            onSelect={setModel}
            search={{ placeholder: say("model") }}
            add={{ render: () => say("add") }}
          >
            {(each) => (
              <>
                <ProviderIcon id={each.provider.id} />
                {each.name}
              </>
            )}
          </List>
        </div>
      </div>
      <Show when={chosen()}>
        <output data-test="chosen">
          {say("chosen")} {chosen()}
        </output>
      </Show>
      <div data-slot="gallery-providers" dir="ltr">
        <For each={[...providerIds]}>{(id) => <ProviderIcon id={id} width="20" height="20" />}</For>
      </div>
    </>
  )
}

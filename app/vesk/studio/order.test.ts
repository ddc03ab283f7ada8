import { expect, it } from "vitest"
import type { StudioCatalogModel } from "../../../contract/studio.ts"
import type { StudioDraft } from "../../navigation/studio/work.ts"
import { initialsOf, logoOf, rankOf, shownFilters } from "./catalogue-rules.ts"
import { chosenModel, orderOf, quickModels, suitableModels } from "./order.ts"

const model = (id: string, fields?: Partial<StudioCatalogModel>) => ({
  id,
  power: "pro",
  label: id,
  aspects: [],
  ...fields,
})
const draft = (fields?: Partial<StudioDraft>): StudioDraft => ({ id: "d", kind: "video", prompt: " sea ", ...fields })
const ids = (models: ReadonlyArray<StudioCatalogModel>) => models.map(({ id }) => id)

it.each([
  [{}, { seconds: 8 }],
  [
    { aspect: "16:9", seconds: 10 },
    { aspect: "16:9", seconds: 10 },
  ],
  [{ aspect: "1:1", seconds: 7 }, { seconds: 5 }],
])("orders only what the model offers: %o", (choices, sent) => {
  const reel = model("reel", { aspects: ["16:9"], seconds: { values: [5, 8, 10], default: 8 } })
  expect(orderOf(draft(choices), reel)).toEqual({ kind: "video", prompt: "sea", power: "pro", ...sent })
  expect(orderOf(draft({ ...choices, prompt: " \n" }), reel)).toBeUndefined()
})

it("offers the models that suit the draft, and the remembered ones first", () => {
  const models = [
    model("a"),
    model("b", { acceptsReference: true }),
    model("c", { acceptsReference: true, needsReference: true }),
    model("d"),
  ]
  expect(ids(suitableModels({ models }, draft()))).toEqual(["a", "b", "d"])
  const editing = suitableModels({ models }, draft({ reference: { job: "j", index: 0 } }))
  expect(ids(editing)).toEqual(["b", "c"])
  expect(chosenModel(editing, "a")?.id).toBe("b")
  expect(ids(quickModels(models, models[0]!, ["gone", "a", "d"]))).toEqual(["d", "b"])
  expect(ids(models).toSorted((x, y) => rankOf(x, "c", ["d", "c"]) - rankOf(y, "c", ["d", "c"]))).toEqual([
    "c",
    "d",
    "a",
    "b",
  ])
  expect(shownFilters(models)).toEqual(["all", "reference"])
})

it.each([
  [{ icon: "OpenAI", maker: "Meta" }, "openai"],
  [{ icon: "constructor", maker: "Meta" }, "llama"],
  [{ maker: "Open AI" }, "OA"],
  [{ maker: " acme  vision labs" }, "AV"],
  [{ maker: "  " }, ""],
])("marks %o with %j", (fields, mark) => expect(logoOf(fields) ?? initialsOf(fields.maker)).toBe(mark))

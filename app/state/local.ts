import { useParams, useSearchParams } from "@solidjs/router"
import { batch, createEffect, createMemo, createSignal, untrack } from "solid-js"
import { createStore, produce, unwrap } from "solid-js/store"
import { base64Encode } from "../../contract/encode.ts"
import { isRecord } from "../../contract/record.ts"
import { useSettings } from "../settings/settings.tsx"
import { Persist, ScopedKey } from "../storage/keys.ts"
import { persisted } from "../storage/persisted.ts"
import { useSDK, useSync } from "../sync/contexts.ts"
import { createSimpleContext } from "../ui/context.tsx"
import {
  cycleModelVariant,
  getConfiguredAgentVariant,
  hasCustomAgent,
  resolveAgent,
  resolveDefaultModel,
  resolveModelVariant,
  type ModelRef,
} from "./model-choice.ts"
import { useModels } from "./models.ts"
import { useProviders } from "./providers.ts"

export interface StudioModel {
  readonly id: string
  readonly name: string
  readonly kind: string
  readonly icon?: string
}
export interface StudioChoice {
  readonly active: boolean
  readonly model?: StudioModel
}
export const STUDIO_OFF: StudioChoice = { active: false }

/** What was chosen for a session or a draft; what is absent was not chosen. */
export interface ModelSelection {
  readonly agent?: string
  readonly model?: ModelRef
  /** null: no variant, whatever the agent says. */
  readonly variant?: string | null
  readonly studio?: StudioChoice
}

export const WORKSPACE_KEY = "__workspace__"

export const migrateSelections = (value: unknown): { session: Record<string, ModelSelection> } => {
  if (!isRecord(value)) return { session: {} }
  if (isRecord(value.session)) return { session: value.session as Record<string, ModelSelection> }
  const { [WORKSPACE_KEY]: _workspace, ...session } = isRecord(value.pick) ? value.pick : {}
  return { session: session as Record<string, ModelSelection> }
}

const clone = (selection: ModelSelection): ModelSelection => structuredClone(unwrap(selection))

/** Choices on their way from a draft to the page of its new session. */
const handoff = new Map<string, ModelSelection>()

const step = <T>(list: ReadonlyArray<T>, index: number, direction: 1 | -1) =>
  list[(index + direction + list.length) % list.length]

const createLocal = () => {
  const params = useParams<{ id?: string }>()
  const [search] = useSearchParams<{ draftId?: string }>()
  const [sdk, sync, settings, models] = [useSDK(), useSync(), useSettings(), useModels()]
  const directory = untrack(() => sdk().directory)
  const scope = untrack(() => sdk().scope)
  const providers = useProviders(() => directory)
  const [stored, setStored, , ready] = persisted(
    {
      ...Persist.serverWorkspace(scope, directory, "model-selection", ["model-selection.v1"]),
      migrate: migrateSelections,
    },
    createStore<{ session: Record<string, ModelSelection> }>({ session: {} }),
  )
  const handoffKey = (sessionID: string, path = directory) => ScopedKey.from(scope, path, sessionID)

  const [agentName, setAgentName] = createSignal<string>()
  const [draft, setDraft] = createSignal<ModelSelection>()
  const [promoting, setPromoting] = createSignal<ModelSelection>()
  const [draftStudio, setDraftStudio] = createStore<Record<string, StudioChoice | undefined>>({})
  const draftKey = () => search.draftId ?? WORKSPACE_KEY

  const selection = createMemo<ModelSelection | undefined>(() => {
    if (params.id) return stored.session[params.id] ?? handoff.get(handoffKey(params.id))
    return draft() ?? promoting()
  })
  const store = (sessionID: string, selection: ModelSelection) =>
    setStored(
      produce((record) => {
        record.session[sessionID] = clone(selection) // whole: the store would merge the old one into it
      }),
    )
  const write = (change: ModelSelection) => {
    const next = { ...(selection() ?? { agent: agentName() }), ...change }
    if (params.id) store(params.id, next)
    else setDraft(next)
  }

  // ---- agents ----

  const agents = createMemo(() => sync().data.agent.filter(({ mode, hidden }) => mode !== "subagent" && !hidden))
  const agentsVisible = createMemo(() => settings.general.showCustomAgents() || hasCustomAgent(agents()))
  const agent = createMemo(() => {
    const name = selection()?.agent ?? agentName()
    return resolveAgent(agents(), agentsVisible() || name === "plan" ? name : "build")
  })
  createEffect(() => {
    const names = agents().map(({ name }) => name)
    setAgentName((name) => (name !== undefined && names.includes(name) ? name : names[0]))
  })
  const setAgent = (name: string | undefined) => {
    const chosen = resolveAgent(agents(), name)
    batch(() => {
      setAgentName(chosen?.name)
      if (!chosen) return
      const { model, variant } = chosen
      write({ agent: chosen.name, ...(model && { model }), ...(variant && { variant }) })
    })
  }

  // ---- models ----

  const isValid = ({ providerID, modelID }: ModelRef) =>
    providers.connected().some(({ id, models }) => id === providerID && modelID in models)
  const firstModel = (): ModelRef | undefined => {
    for (const { id: providerID, models } of providers.connected()) {
      const ids = [providers.default()[providerID], Object.keys(models)[0]].filter((id) => id !== undefined)
      const found = ids.map((modelID) => ({ providerID, modelID })).find(isValid)
      if (found) return found
    }
    return undefined
  }
  const model = createMemo(() => {
    const candidates = [
      selection()?.model,
      agent()?.model,
      resolveDefaultModel(providers.defaultModel(), sync().data.config.model),
      ...models.recent.list(),
      firstModel(),
    ]
    const found = candidates.find((candidate) => candidate !== undefined && isValid(candidate))
    return found && models.find(found)
  })
  const reference = (): ModelRef | undefined => {
    const current = model()
    return current && { providerID: current.provider.id, modelID: current.id }
  }
  const recent = createMemo(() => models.recent.list().flatMap((entry) => models.find(entry) ?? []))
  const setModel = (chosen: ModelRef | undefined, options: { recent?: boolean } = {}) =>
    batch(() => {
      write({ model: chosen && { providerID: chosen.providerID, modelID: chosen.modelID } })
      if (!chosen) return
      models.setVisibility(chosen, true)
      if (options.recent) models.recent.push(chosen)
    })

  const variants = () => Object.keys(model()?.variants ?? {})
  const configured = () => {
    const [current, own] = [reference(), model()]
    return getConfiguredAgentVariant({
      agent: agent(),
      model: current && own && { ...current, variants: own.variants },
    })
  }
  const variantChoice = () => ({ variants: variants(), selected: selection()?.variant, configured: configured() })
  const variant = createMemo(() => {
    const chosen = resolveModelVariant(variantChoice())
    if (chosen) return chosen
    const current = reference()
    const remembered = current && models.variant.get(current)
    return remembered !== undefined && variants().includes(remembered) ? remembered : undefined
  })
  const setVariant = (name: string | undefined) =>
    batch(() => {
      const current = reference()
      write({ variant: name ?? null })
      if (current) models.variant.set(current, name)
    })

  // ---- studio ----

  const studio = () => (params.id ? selection()?.studio : draftStudio[draftKey()]) ?? STUDIO_OFF
  const setStudio = (choice: StudioChoice) => {
    if (params.id) write({ studio: choice })
    else setDraftStudio(produce((choices) => void (choices[draftKey()] = choice)))
  }

  const clearDraft = () => {
    setDraft(undefined)
    setDraftStudio(draftKey(), undefined)
  }
  createEffect(() => {
    const { id } = params
    const waiting = id ? handoff.get(handoffKey(id)) : undefined
    if (!id || !waiting || !ready()) return
    if (!stored.session[id]) store(id, waiting)
    handoff.delete(handoffKey(id))
    setPromoting(undefined)
  })

  return {
    slug: () => base64Encode(directory),
    agent: {
      list: agents,
      /** Whether the user sees that there are agents to choose from. */
      visible: agentsVisible,
      current: agent,
      set: setAgent,
      move(direction: 1 | -1) {
        const list = agents()
        const index = list.findIndex(({ name }) => name === agent()?.name)
        setAgent(list.length ? step(list, index, direction)!.name : undefined)
      },
    },
    model: {
      ready: models.ready,
      current: model,
      recent,
      list: models.list,
      cycle(direction: 1 | -1) {
        const index = recent().findIndex((entry) => entry === model())
        const next = index < 0 ? undefined : step(recent(), index, direction)
        if (next) setModel({ providerID: next.provider.id, modelID: next.id })
      },
      /** Without a reference the choice is taken back: the agent's model or a default applies. */
      set: setModel,
      visible: models.visible,
      setVisibility: models.setVisibility,
      variant: {
        configured,
        selected: () => selection()?.variant,
        current: variant,
        list: variants,
        set: setVariant,
        cycle() {
          if (variants().length) setVariant(cycleModelVariant(variantChoice()))
        },
      },
    },
    studio: {
      current: studio,
      active: () => studio().active,
      selected: () => (studio().active ? studio().model : undefined),
      set: (active: boolean) => setStudio(active ? { ...studio(), active } : STUDIO_OFF),
      select: (model: StudioModel) => setStudio({ active: true, model }),
    },
    session: {
      ready,
      reset: () =>
        batch(() => {
          clearDraft()
          setPromoting(undefined)
        }),
      /** Hands the draft's choice over to its new session. */
      promote(path: string, sessionID: string, given?: ModelSelection) {
        const current = { agent: agent()?.name, model: reference(), variant: selection()?.variant, studio: studio() }
        const copy = clone(given ?? current)
        batch(() => {
          handoff.set(handoffKey(sessionID, path), copy)
          if (path === directory) store(sessionID, copy)
          clearDraft()
          setPromoting(copy)
        })
      },
      /** A session without a choice of its own goes on as its last message was sent. */
      async restore(message: { sessionID: string; agent: string; model: ModelRef & { variant?: string } }) {
        await ready.promise // before that the session only seems to have no choice
        const { id } = params
        if (!id || message.sessionID !== id || stored.session[id] || handoff.has(handoffKey(id))) return
        const { providerID, modelID, variant = null } = message.model
        store(id, { agent: message.agent, model: { providerID, modelID }, variant })
      },
    },
  }
}
export type Local = ReturnType<typeof createLocal>

export const { provider: LocalProvider, use: useLocal } = createSimpleContext({ name: "Local", init: createLocal })

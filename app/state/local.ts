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
import { hasCustomAgent, resolveAgent, step, type ModelRef } from "./model-choice.ts"
import { createModelSelection } from "./model-selection.ts"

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

const migrateSelections = (value: unknown): { session: Record<string, ModelSelection> } => {
  if (!isRecord(value)) return { session: {} }
  if (isRecord(value.session)) return { session: value.session as Record<string, ModelSelection> }
  const { [WORKSPACE_KEY]: _workspace, ...session } = isRecord(value.pick) ? value.pick : {}
  return { session: session as Record<string, ModelSelection> }
}

const clone = (selection: ModelSelection): ModelSelection => structuredClone(unwrap(selection))

/** Choices on their way from a draft to the page of its new session. */
const handoff = new Map<string, ModelSelection>()

const createLocal = () => {
  const params = useParams<{ id?: string }>()
  const [search] = useSearchParams<{ draftId?: string }>()
  const sdk = useSDK()
  const sync = useSync()
  const settings = useSettings()
  const directory = untrack(() => sdk().directory)
  const scope = untrack(() => sdk().scope)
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

  const model = createModelSelection({ selection, write, agent })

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
    model,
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
        const current = {
          agent: agent()?.name,
          model: model.reference(),
          variant: selection()?.variant,
          studio: studio(),
        }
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

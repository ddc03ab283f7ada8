import { useNavigate } from "@solidjs/router"
import { cleanup, fireEvent, screen } from "@solidjs/testing-library"
import { afterEach, expect, it, vi } from "vitest"
import type { EventType } from "../../../contract/events.ts"
import type { SessionID } from "../../../contract/identifier.ts"
import "../../../testkit/drivers/loaded-pages.tsx"
import { useInApplication } from "../../../testkit/drivers/render-application.tsx"
import { FakeServer } from "../../../testkit/fakes/fake-server.ts"
import { conversation, ownCommand, text, tool } from "../../../testkit/fixtures/history.ts"
import { makeModel } from "../../../testkit/fixtures/models.ts"
import { setCursorPosition } from "../../composer/editor/caret.ts"
import { usePromptHistory } from "../../composer/history.ts"
import { sendFollowupDraft } from "../../composer/send/draft.ts"
import { useCommand } from "../../settings/command.tsx"
import { useNotification } from "../../state/notices/notification.ts"
import { createCommentMetadata } from "../../state/prompt/comment-note.ts"
import { useTabs } from "../../state/tabs/tabs.ts"
import { Persist } from "../../storage/keys.ts"
import { localStoreDirect } from "../../storage/local.ts"
import { useServerSync } from "../../sync/contexts.ts"
import { secondToaster } from "../../ui/overlays/second-toast.tsx"
import { EMPTIED_PROMPT_MS } from "../settings.ts"

afterEach(() => {
  secondToaster.dismiss()
  cleanup()
  for (const key of Object.keys(localStorage)) localStoreDirect().removeItem(key) // also what it remembers of it
  vi.restoreAllMocks()
})

const info = { id: "ses_a", title: "Mine", directory: "/project", projectID: "p", time: { created: 1, updated: 1 } }
const see = (text: string) => vi.waitFor(() => expect(document.body.textContent).toContain(text))

const open = async (server: FakeServer) => {
  const use = () => {
    const [tabs, command, sync] = [useTabs(), useCommand(), useServerSync()]
    return {
      tabs,
      command,
      sync,
      navigate: useNavigate(),
      notification: useNotification(),
      history: usePromptHistory(),
    }
  }
  const { tabs, ...rest } = await useInApplication(use, { server })
  tabs.select(tabs.addSessionTab({ server: "sidecar", sessionId: info.id }))
  await see("Mine")
  return { tabs, ...rest }
}

it("loads older pages up to a marker that the first page doesn't hold, and undoes from there", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  const metadata = createCommentMetadata({ path: "src/a.ts", comment: "Look here" })
  const note = { ...text("A note"), synthetic: true, metadata }
  for (let number = 0; number < 30; number++) talk.user(text(`Message ${number}.`), ...(number === 2 ? [note] : []))
  const ids = talk.messages.map(({ info }) => info.id)
  server.memory.store({ sessions: [{ ...info, revert: { messageID: ids[3] } } as never], messages: talk.messages })
  const staged: unknown[] = []
  const answers = [Response.json({ message: "The disk is full" }, { status: 500 }), Response.json(info)]
  server.intercept = async (request, operation) =>
    operation === "session.revert" ? (staged.push(await request.json()), answers.shift()) : undefined
  const { command, sync } = await open(server)
  await vi.waitUntil(() => server.requests.some((request) => request.includes("before=")))
  await vi.waitUntil(() => sync().session.data.message[info.id]?.length === 30)
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  command.trigger("session.undo")
  await see("The disk is full")
  expect(document.querySelector("[data-component=prompt-input]")?.textContent).toBe("")
  command.trigger("session.undo")
  await vi.waitFor(() =>
    expect(document.querySelector("[data-component=prompt-input]")?.textContent).toBe("Message 2."),
  )
  expect(document.querySelector("[data-slot=prompt-attachments]")?.textContent).toContain("Look here")
  expect(staged).toMatchObject([{ messageID: ids[2] }, { messageID: ids[2] }])
})

it("doesn't ask again for an undo once a new prompt has been sent: that would be taken back, too", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.user(text("First way."))
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  let asked = 0
  server.intercept = (_, operation) => {
    if (operation !== "session.revert") return undefined
    if (asked++) return Response.json(info)
    talk.user(text("Another way."))
    const { info: message, parts } = talk.messages.at(-1)!
    server.publish({ type: "message.updated", properties: { info: message } } as never, info.directory)
    for (const part of parts)
      server.publish({ type: "message.part.updated", properties: { part } } as never, info.directory)
    throw new TypeError("Failed to fetch")
  }
  const { command } = await open(server)
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  command.trigger("session.undo")
  await see("Another way.")
  await new Promise((resolve) => setTimeout(resolve, 1000))
  expect(asked).toBe(1)
})

it("leaves the words that stand behind /undo in the field, with the file that they name", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.user(text("First way."))
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  server.intercept = (_, operation) => (operation === "session.revert" ? Response.json(info) : undefined)
  const { command } = await open(server)
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  const field = await vi.waitUntil(() => document.querySelector<HTMLElement>("[data-component=prompt-input]"))
  field.innerHTML = '/undo Another way, see <span data-mention="file" data-path="a.ts">@a.ts</span>'
  field.dispatchEvent(new Event("input"))
  field.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", cancelable: true }))
  await vi.waitUntil(() => server.requests.some((request) => request.includes("/revert")))
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(field.textContent).toBe("Another way, see @a.ts")
  expect(field.querySelector("[data-mention]")?.textContent).toBe("@a.ts")
})

it("loads the last turn whole, however long: its plan and the undo begin with its prompt", async () => {
  Object.assign(document, { fonts: { ready: Promise.resolve() } }) // the plan measures its texts
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  const asked = talk.user(text("Asked."))
  const todos = [{ content: "A first step", status: "in_progress" }]
  talk.answer(asked, {}, tool("todowrite", { input: { todos } }))
  talk.answer(talk.user({ type: "compaction", auto: true }), { summary: true }, text("What was said"))
  const goOn = talk.user({ ...text("Continue"), synthetic: true })
  for (let step = 0; step < 30; step++) talk.answer(goOn, {}, text("Going on"))
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  const staged: unknown[] = []
  server.intercept = async (request, operation) =>
    operation === "session.revert" ? (staged.push(await request.json()), Response.json(info)) : undefined
  const { command } = await open(server)
  await see("A first step")
  command.trigger("session.undo")
  await vi.waitFor(() => expect(staged).toMatchObject([{ messageID: asked.id }]))
})

it("shows a prompt that goes on after an undo at once, and not among what was taken back", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  for (const words of ["Stays.", "Taken back."]) talk.user(text(words))
  const revert = { messageID: talk.messages[1]!.info.id }
  server.memory.store({ sessions: [{ ...info, revert } as never], messages: talk.messages })
  const { sync } = await open(server)
  const dock = () => document.querySelector("[data-component=session-revert-dock]")?.textContent
  await vi.waitFor(() => expect(dock()).toContain("1 message"))
  const next = conversation(info.id as SessionID)
  next.user(text("Goes on."))
  const { info: message, parts } = next.messages[0]!
  sync().session.optimistic.add({ sessionID: info.id, message, parts: [...parts] })
  await vi.waitFor(() => expect(document.querySelector("[role=log]")?.textContent).toContain("Goes on."))
  expect(document.querySelector("[role=log]")?.textContent).not.toContain("Taken back.")
  expect(dock()).toContain("1 message")
})

it("lists what a command has changed before that goes back, also of a running turn, and tells what has stayed", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.user(text("Build it."))
  const diff = { patch: "", additions: 1, deletions: 0, status: "modified" }
  const diffs = [
    { ...diff, file: "by-hand.txt", byCommand: true },
    { ...diff, file: "deleted-since.txt", byCommand: true },
    { ...diff, file: "shared.txt", byCommand: true, besideOthers: true },
    { ...diff, file: "by-tool.txt" },
  ]
  const [message, ...rest] = talk.messages
  const messages = [
    { parts: message!.parts, info: { ...message!.info, summary: { diffs } } },
    ...rest,
  ] as typeof talk.messages
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  const revert = { messageID: message!.info.id, kept: ["mine.txt"] }
  const asked: unknown[] = []
  server.intercept = async (request, operation) => {
    if (operation === "session.revert") {
      asked.push(await request.json())
      return Response.json({ ...info, revert })
    }
    if (operation === "session.revertFiles") return Response.json(["by-hand.txt", "by-tool.txt", "shared.txt"])
    if (operation === "session.status") return Response.json({ [info.id]: { type: "busy" } })
    if (operation !== "session.abort") return undefined
    server.memory.store({ messages }) // known when the turn has ended
    return Response.json(true)
  }
  const { command, sync } = await open(server)
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  await vi.waitUntil(() => sync().session.data.session_working(info.id))
  const undo = () => {
    command.trigger("session.undo")
    return vi.waitFor(() => document.querySelector("[data-component=confirm-dialog]") ?? expect.fail("No question"))
  }
  const press = (kind: string) =>
    document.querySelector<HTMLElement>(`[data-component=confirm-dialog] [type=${kind}]`)!.click()
  expect((await undo()).querySelector("ul")?.textContent).toMatch(
    /^by-hand\.txtshared\.txtA command of another session/,
  )
  press("button")
  await vi.waitUntil(() => !document.querySelector("[data-component=confirm-dialog]"))
  expect(server.requests.join()).not.toMatch(/POST \S*\/revert/)
  await undo()
  press("submit")
  await vi.waitUntil(() => /POST \S*\/revert/.test(server.requests.join()))
  expect(asked).toMatchObject([{ keep: ["shared.txt"] }]) // it isn't ticked
  sync().session.change(info.id, { revert } as never)
  await see("mine.txt")
})

it("takes nothing back when the user has gone to another session before the turn has ended", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.user(text("Asked."))
  const other = { ...info, id: "ses_b", title: "Other" }
  server.memory.store({ sessions: [info, other] as never[], messages: talk.messages })
  const ending = Promise.withResolvers<void>()
  server.intercept = async (_, operation) => {
    if (operation === "session.status") return Response.json({ [info.id]: { type: "busy" } })
    if (operation !== "session.abort") return undefined
    await ending.promise
    return Response.json(true)
  }
  const { command, sync, tabs } = await open(server)
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  await vi.waitUntil(() => sync().session.data.session_working(info.id))
  const editor = () => document.querySelector<HTMLElement>("[data-component=prompt-input]")
  command.trigger("session.undo")
  ;(await screen.findByLabelText("Undo this message and all after it")).click()
  await vi.waitUntil(() => server.requests.some((request) => request.includes("/abort")))
  tabs.select(tabs.addSessionTab({ server: "sidecar", sessionId: other.id }))
  await see("Other")
  await vi.waitUntil(() => !document.body.textContent.includes("Asked."))
  const field = await vi.waitUntil(editor)
  field.textContent = "For the other one"
  field.dispatchEvent(new Event("input"))
  ending.resolve()
  await new Promise((resolve) => setTimeout(resolve, 500))
  expect(editor()?.textContent).toBe("For the other one")
  expect(server.requests.join()).not.toContain("/revert")
})

it("brings back a session's own mode, also when another one is shown by then", async () => {
  const server = new FakeServer()
  const other = { ...info, id: "ses_b", title: "Other" }
  const [planned, built] = [info, other].map(({ id }) => {
    const talk = conversation(id as SessionID)
    for (const words of [`Asked in ${id}.`, "Asked again."]) talk.user(text(words))
    return talk.messages
  }) as [ReturnType<typeof conversation>["messages"], ReturnType<typeof conversation>["messages"]]
  const messages = planned.map(({ info, parts }) => ({ info: { ...info, agent: "plan" }, parts })) as typeof planned
  const revert = { messageID: planned[1]!.info.id }
  server.memory.store({ sessions: [{ ...info, revert }, other] as never[], messages: [...messages, ...built] })
  const ending = Promise.withResolvers<void>()
  server.intercept = async (_, operation) => {
    if (operation === "app.agents")
      return Response.json(["build", "plan"].map((name) => ({ name, mode: "primary", permission: [] })))
    if (operation !== "session.unrevert") return undefined
    await ending.promise
    return Response.json(info)
  }
  const { command, tabs } = await open(server)
  const mode = () => document.querySelector(".corvane-execution-trigger")?.textContent
  await vi.waitFor(() => expect(mode()).toContain("Plan"))
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.redo" && !disabled))
  command.trigger("session.redo")
  await vi.waitUntil(() => server.requests.some((request) => request.includes("/unrevert")))
  tabs.select(tabs.addSessionTab({ server: "sidecar", sessionId: other.id }))
  await see("Asked in ses_b.")
  ending.resolve()
  await new Promise((resolve) => setTimeout(resolve, 100))
  tabs.select(tabs.addSessionTab({ server: "sidecar", sessionId: info.id }))
  await see("Asked in ses_a.")
  expect(mode()).toContain("Plan")
})

it.each([
  ["a copy of a sub-agent's session", "general"],
  ["a session that another program has begun without an agent", ""],
])("goes on in the usual mode in %s", async (_, agent) => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.user(text("Asked."))
  const messages = talk.messages.map(({ info, parts }) => ({ info: { ...info, agent }, parts })) as typeof talk.messages
  server.memory.store({ sessions: [info as never], messages })
  const agents = [
    { name: "build", mode: "primary", native: true, permission: [] },
    { name: "plan", mode: "primary", native: true, permission: [] },
    { name: "general", mode: "subagent", native: true, permission: [] },
  ]
  server.intercept = (_, operation) => (operation === "app.agents" ? Response.json(agents) : undefined)
  await open(server)
  await see("Asked.")
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(document.querySelector(".corvane-execution-trigger")?.textContent).toMatch(/^Build/)
})

it("takes back what the server has written to go on together with the prompt before, and names a command", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  const said = (words: string) => ({ ...text(words), synthetic: true })
  const first = talk.user({ type: "subtask", agent: "build", description: "", command: "review", prompt: "Review it" })
  const second = talk.user(text("Second."))
  talk.answer(talk.user({ type: "compaction", auto: true }), { summary: true }, text("What was said"))
  talk.user(said("Continue with the latest request."))
  const shell = talk.user(ownCommand)
  talk.answer(shell, {}, tool("bash", { input: { command: "npm test" } }))
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  const staged: string[] = []
  server.intercept = async (request, operation) => {
    if (operation !== "session.revert") return undefined
    const { messageID } = (await request.json()) as { messageID: string }
    staged.push(messageID)
    return Response.json({ ...info, revert: { messageID } })
  }
  const { command, sync } = await open(server)
  expect(await screen.findByRole("heading", { name: "/review" })).toBeTruthy()
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  for (const { id } of [shell, second, first]) {
    command.trigger("session.undo")
    await vi.waitUntil(() => staged.at(-1) === id)
    sync().session.remember({ ...info, revert: { messageID: id } } as never)
  }
  await see("3 messages")
  const lines = Array.from(document.querySelectorAll("[data-slot=dock-row-text]"), ({ textContent }) => textContent)
  expect(lines).toEqual(["/review", "Second.", "!npm test"])
  expect(document.querySelector("[data-component=prompt-input]")?.textContent).toBe("/review")
})

it.each([
  ["without git", undefined, true],
  ["without snapshots", "git", false],
])("says that an undo %s may leave changes to files", async (_, vcs, needsGit) => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Build it.")), {}, tool("bash"))
  const revert = { messageID: talk.messages[0]!.info.id }
  const undone = (more: object) => ({ ...info, revert: { ...revert, ...more } }) as never
  const project = { id: info.projectID, worktree: info.directory, vcs, sandboxes: [], time: { created: 1, updated: 1 } }
  const answers = new Map<unknown, unknown>([
    ["project.current", project],
    ["project.list", [project]],
  ])
  server.intercept = (_, operation) => (answers.has(operation) ? Response.json(answers.get(operation)) : undefined)
  server.memory.store({ sessions: [undone({})], messages: talk.messages })
  const { sync } = await open(server)
  const dock = () => document.querySelector("[data-component=session-revert-dock]")
  await vi.waitUntil(() => dock()?.textContent.includes("Build it."))
  const said = () => dock()?.querySelector("[role=status]")?.textContent
  expect(said()).toBe("The next message makes that final")
  sync().session.remember(undone({ unsure: true }))
  await vi.waitFor(() => expect(said()).toBe("Changes to files may remain · The next message makes that final"))
  expect(dock()!.textContent.includes("where Git is installed")).toBe(needsGit)
})

it("asks once whether a project may do what it brings along, and again when the user wants to change that", async () => {
  const server = new FakeServer()
  const claims = [{ kind: "program", name: "helper", detail: "run it" }]
  const answers: unknown[] = []
  let config: object = { untrusted: { asks: true, whole: true, claims } }
  server.intercept = async (request, operation) => {
    if (operation === "config.trust") {
      const { trusted, claims } = await request.json()
      answers.push(`${trusted} ${claims.length}`)
      config = trusted ? { trusted: claims } : { untrusted: { asks: false, whole: false, claims } }
    }
    return operation === "config.get" || operation === "config.trust" ? Response.json(config) : undefined
  }
  server.memory.store({ sessions: [info] as never[], messages: [] })
  const { command } = await open(server)
  await see("helper: run it")
  const settled = () => vi.waitFor(() => expect(document.querySelector("[data-fresh]")).toBe(null))
  await settled()
  screen.getByRole("button", { name: "Open without them" }).click()
  const question = () => screen.queryByRole("region", { name: "Trust this project?" })
  await vi.waitFor(() => expect(question()).toBe(null))
  command.trigger("project.trust")
  await vi.waitFor(() => expect(question()).not.toBe(null))
  await settled()
  screen.getByRole("button", { name: "Trust" }).click()
  await vi.waitFor(() => expect(question()).toBe(null))
  await vi.waitFor(() => expect(answers).toEqual(["false 1", "true 1"]))
  const offered = () => command.options.filter(({ id, hidden }) => id.startsWith("project.trust") && !hidden)
  await vi.waitFor(() => expect(offered()).toMatchObject([{ id: "project.trust.again", disabled: false }]))
  command.trigger("project.trust.again")
  await vi.waitFor(() => expect(question()).not.toBe(null))
  await settled()
  screen.getByRole("button", { name: "Leave it off" }).click()
  await vi.waitFor(() => expect(answers.at(-1)).toBe("false 1"))
})

it("takes no project's own mistake for an answer that got lost", async () => {
  const server = new FakeServer()
  const claims = [{ kind: "program", name: "helper", detail: "run it" }]
  const mistake = { name: "ConfigInvalidError", data: { path: "/p/kestrune.json", issues: [] } }
  server.intercept = (_, operation) => {
    if (operation === "config.get") return Response.json({ untrusted: { asks: true, whole: true, claims } })
    return operation === "config.trust" ? Response.json(mistake, { status: 400 }) : undefined
  }
  server.memory.store({ sessions: [info] as never[], messages: [] })
  await open(server)
  await see("helper: run it")
  await vi.waitFor(() => expect(document.querySelector("[data-fresh]")).toBe(null))
  screen.getByRole("button", { name: "Trust" }).click()
  await vi.waitFor(() => expect(screen.queryByRole("region", { name: "Trust this project?" })).toBe(null))
  await see("Config file at /p/kestrune.json is invalid")
})

it("offers every prompt to fork from, also those that aren't loaded yet, and takes its notes along", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  const metadata = createCommentMetadata({ path: "src/a.ts", comment: "Look here" })
  talk.user(text("Message 0."), { ...text("A note"), synthetic: true, metadata })
  for (let number = 1; number < 30; number++) talk.user(text(`Message ${number}.`))
  talk.user({ type: "subtask", agent: "build", description: "", command: "review", prompt: "Review it" })
  talk.user({ ...text("Summarise it."), synthetic: true })
  const fork = { ...info, id: "ses_fork", title: "The fork" }
  server.memory.store({ sessions: [info, fork] as never[], messages: talk.messages })
  server.intercept = (_, operation) => (operation === "session.fork" ? Response.json(fork) : undefined)
  const { command } = await open(server)
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.fork" && !disabled))
  command.trigger("session.fork")
  await vi.waitFor(() => screen.getByText("/review", { selector: ".fork-dialog *" }))
  expect(document.querySelector(".fork-dialog")?.textContent).not.toContain("Summarise it.")
  ;(await vi.waitFor(() => screen.getByText("Message 0.", { selector: ".fork-dialog *" }))).click()
  await see("The fork")
  await vi.waitFor(() =>
    expect(document.querySelector("[data-component=prompt-input]")?.textContent).toBe("Message 0."),
  )
  expect(document.querySelector("[data-slot=prompt-attachments]")?.textContent).toContain("Look here")
})

const waiting = (sessionID: string, texts: ReadonlyArray<string>) =>
  texts.map((content) => ({
    id: `msg_${content.replaceAll(" ", "")}`,
    sessionID,
    sessionDirectory: info.directory,
    prompt: [{ type: "text", content, start: 0, end: content.length }],
    context: [],
    agent: "build",
    model: { providerID: "test", modelID: "model" },
  }))
const storeQueues = (record: object) => {
  const { storage, key } = Persist.workspace(info.directory, "followup")
  localStorage.setItem(`${storage}:${key}`, JSON.stringify(record))
}
/** Waits in the first session's queue, as a page that is gone has left it. */
const queued = (...texts: string[]) => storeQueues({ items: { [info.id]: waiting(info.id, texts) } })

it("sends a command that has waited over a reload as a command, also when the folder is slow to tell its own", async () => {
  queued("/tidy src")
  const server = new FakeServer()
  server.memory.store({ sessions: [info as never] })
  const sent: unknown[] = []
  server.intercept = async (request, operation) => {
    if (operation === "command.list") {
      await new Promise((resolve) => setTimeout(resolve, 300))
      return Response.json([{ name: "tidy", template: "Tidy up" }])
    }
    if (operation !== "session.command" && operation !== "session.promptAsync") return undefined
    sent.push([operation, await request.json()])
    return Response.json(true)
  }
  await open(server)
  await vi.waitUntil(() => sent.length)
  expect(sent).toMatchObject([["session.command", { command: "tidy", arguments: "src" }]])
})

it("sends what waits in other sessions, nothing behind an answer that was cut off, and nothing a second time", async () => {
  const sessions = ["ses_a", "ses_b", "ses_c", "ses_d"].map((id) => ({ ...info, id }))
  const talks = sessions.map(({ id }) => conversation(id as SessionID))
  const errors = {
    ses_a: { name: "MessageAbortedError", data: { message: "Stopped" } },
    ses_d: { name: "APIError", data: { message: "No credit", isRetryable: false } },
  } as const
  talks.forEach(({ user, answer }, at) =>
    answer(user(text("Asked.")), { error: errors[sessions[at]!.id as "ses_a"] }, text("Answered.")),
  )
  const server = new FakeServer()
  server.memory.store({ sessions: sessions as never, messages: talks.flatMap(({ messages }) => messages) })
  const arrived = talks[2]!.messages[0]!.info.id
  const [lost] = waiting("ses_c", ["Asked."])
  storeQueues({
    items: {
      ses_a: waiting("ses_a", ["Push it"]),
      ses_b: waiting("ses_b", ["Go on"]),
      ses_c: [{ ...lost, id: arrived }, ...waiting("ses_c", ["And then"])],
      ses_d: waiting("ses_d", ["It would fail too"]),
      ses_deleted: waiting("ses_deleted", ["To nobody"]),
    },
    failed: { ses_c: arrived },
  })
  const sent: string[] = []
  server.intercept = async (request, operation) => {
    if (operation !== "session.promptAsync") return undefined
    sent.push((await request.json()).parts[0].text)
    return Response.json(true)
  }
  const { notification } = await open(server)
  await see("Paused")
  await vi.waitUntil(() => sent.length === 2)
  expect(sent.toSorted()).toEqual(["And then", "Go on"])
  expect(document.body.textContent).not.toContain("Request failed")
  // who looks elsewhere sees where a queue has stopped
  await vi.waitUntil(() => notification.session.unseenCount("ses_d"))
  expect(["ses_a", "ses_b", "ses_c"].filter(notification.session.unseenCount)).toEqual([])
  screen.getByRole("button", { name: "Send now" }).click()
  await vi.waitUntil(() => sent.length === 3)
})

/** The first session works until `rest`, and again after each prompt. */
const working = () => {
  const server = new FakeServer()
  server.memory.store({ sessions: [info as never] })
  const sent: string[] = []
  let isBusy = true
  const provider = { id: "test", name: "Test", models: { model: makeModel("model") } }
  const answers = new Map<unknown, unknown>([
    ["app.agents", [{ name: "build", mode: "primary", permission: [] }]],
    ["provider.list", { all: [provider], connected: ["test"], default: { test: "model" } }],
  ])
  server.intercept = async (request, operation) => {
    if (answers.has(operation)) return Response.json(answers.get(operation))
    if (operation === "session.status") return Response.json(isBusy ? { [info.id]: { type: "busy" } } : {})
    if (operation !== "session.promptAsync") return undefined
    isBusy = true
    sent.push((await request.json()).parts[0].text)
    return Response.json(true)
  }
  const rest = () => {
    isBusy = false
    const properties = { sessionID: info.id, status: { type: "idle" } }
    server.publish({ type: "session.status", properties }, info.directory)
  }
  return { server, answers, sent, rest }
}

const editor = async () => {
  const field = await vi.waitUntil(() => document.querySelector<HTMLElement>("[data-component=prompt-input]"))
  const press = (key: string) => field.dispatchEvent(new KeyboardEvent("keydown", { key, cancelable: true }))
  await vi.waitUntil(() => press("Backspace")) // until then the page keeps the keys for it
  const type = (text: string) => {
    field.textContent = text
    field.dispatchEvent(new Event("input"))
  }
  const write = (text: string) => {
    type(text)
    press("Enter")
  }
  return { press, type, write }
}

it("sends a prompt that has waited with its notes as the user has left them", async () => {
  const [item] = waiting(info.id, ["Fix"])
  const selection = { startLine: 1, startChar: 0, endLine: 1, endChar: 0 }
  const context = ["changed", "taken back", "untouched"].map((commentID) => {
    return { type: "file", path: "a.ts", selection, commentID, comment: `${commentID} first`, key: commentID }
  })
  storeQueues({ items: { [info.id]: [{ ...item, context }] } })
  const { storage, key } = Persist.session(info.directory, info.id, "comments")
  const notes = { changed: "Now so", "taken back": "" }
  const stored = Object.entries(notes).map(([id, comment]) => {
    return { id, comment, file: "a.ts", time: 1, selection: { start: 1, end: 1 } }
  })
  localStorage.setItem(`${storage}:${key}`, JSON.stringify({ comments: { "a.ts": stored } }))
  const sentNotes = context.map(({ commentID: id, comment }) => {
    return { id, comment, path: "a.ts", time: 1, selection: { start: 1, end: 1 } }
  })
  const { server, rest } = working()
  const { intercept } = server
  let body = ""
  server.intercept = async (request, operation) => {
    if (operation === "session.promptAsync") body = await request.clone().text()
    return intercept(request, operation)
  }
  const { history } = await open(server)
  history.add([{ type: "text", content: "Fix", start: 0, end: 3 }], "normal", sentNotes)
  await see("Fix")
  // the user looks at it once more in the history
  const editor = document.querySelector<HTMLElement>("[data-component=prompt-input]")!
  editor.focus()
  setCursorPosition(editor, 0)
  const press = (key: string) => editor.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }))
  press("ArrowUp")
  await vi.waitFor(() => expect(editor.textContent).toBe("Fix"))
  press("ArrowDown")
  await vi.waitFor(() => expect(editor.textContent).toBe(""))
  rest()
  await vi.waitUntil(() => body)
  expect(["Now so", "untouched first", "changed first", "taken back"].filter((text) => body.includes(text))).toEqual([
    "Now so",
    "untouched first",
  ])
})

it("goes on behind an answer of whose end the page hasn't heard", async () => {
  queued("Next")
  const talk = conversation(info.id as SessionID)
  const asked = talk.user(text("Asked."))
  const { id } = talk.answer(asked, { time: { created: asked.time.created } }, text("Answered."))
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  await open(server)
  await see("Answered.")
  const ended = talk.messages.map(({ info, parts }) => ({
    info: info.id === id ? { ...info, time: { ...info.time, completed: 1 } } : info,
    parts,
  }))
  server.memory.store({ messages: ended as typeof talk.messages })
  rest()
  await vi.waitUntil(() => sent.length)
  expect(sent).toEqual(["Next"])
})

it.each(["has seen cut off", "has just stopped", "has stopped, with a line of the shell too early for the server,"])(
  "sends what is written behind an answer that the user %s as soon as the session is at rest",
  async (how) => {
    const talk = conversation(info.id as SessionID)
    const asked = talk.user(text("Asked."))
    const { id } = talk.answer(asked, { time: { created: asked.time.created } }, text("Answered."))
    const error = { name: "MessageAbortedError", data: { message: "Stopped" } }
    const cutOff = talk.messages.map(({ info, parts }) => ({ info: info.id === id ? { ...info, error } : info, parts }))
    const isSeen = how === "has seen cut off"
    const { server, sent, rest } = working()
    server.memory.store({ messages: isSeen ? (cutOff as typeof talk.messages) : talk.messages })
    const { command, sync } = await open(server)
    await see("Answered.")
    await vi.waitUntil(() => sync().session.data.session_working(info.id))
    const { press, type, write } = await editor()
    if (!isSeen) press("Escape")
    if (how.includes("shell")) {
      type("!")
      write("ls")
      await see("Could not run the shell command")
      command.trigger("prompt.mode.normal")
    }
    write("Next")
    await see("1 message queued")
    server.memory.store({ messages: cutOff as typeof talk.messages })
    rest()
    await vi.waitUntil(() => sent.length)
    expect(sent).toEqual(["Next"])
  },
)

it.each([{ left: [] }, { left: ["Asked."] }])("keeps what waits behind a failed answer: %j", async ({ left }) => {
  storeQueues({ items: { [info.id]: waiting(info.id, left) }, paused: { [info.id]: true } })
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Earlier.")), {}, text("Answered."))
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  rest()
  await open(server)
  await see("Answered.")
  const { write } = await editor()
  if (left.length) (await screen.findByRole("button", { name: "Send now" })).click()
  else write("Asked.")
  await vi.waitUntil(() => sent.length && !document.body.textContent.includes("1 message queued"))
  talk.answer(talk.user(text("Asked.")), { error: { name: "UnknownError", data: { message: "Limit" } } }, text("Half"))
  write("Next")
  await see("1 message queued")
  server.memory.store({ messages: talk.messages })
  for (const { info } of talk.messages)
    server.publish({ type: "message.updated", properties: { sessionID: info.sessionID, info } }, "/project")
  rest()
  await see("Paused")
  expect(sent).toEqual(["Asked."])
})

/** Prompts that wait behind an answer which the user has stopped. */
const openPaused = async (texts: string[], { server }: Pick<ReturnType<typeof working>, "server">) => {
  storeQueues({ items: { [info.id]: waiting(info.id, texts) }, paused: { [info.id]: true } })
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Asked.")), {}, text("Answered."))
  server.memory.store({ messages: talk.messages })
  await open(server)
  await see("Answered.")
  await see("Paused")
}

it("hears first who has stopped the agent, and what waited follows that answer", async () => {
  const { server, sent, rest } = working()
  rest()
  await openPaused(["One", "Two"], { server })
  const { press, type } = await editor()
  type("First this")
  await vi.waitFor(() => {
    press("Enter") // the model may only be on its way
    expect(document.querySelector("[data-component=prompt-input]")?.textContent).toBe("")
  })
  for (const texts of [["First this"], ["First this", "One"], ["First this", "One", "Two"]]) {
    await vi.waitFor(() => expect(sent).toEqual(texts))
    rest()
  }
})

it("sends one of the paused prompts alone, into the turn that runs where that is wanted", async () => {
  const { server, sent, rest } = working()
  const { intercept } = server
  const stopped = vi.fn()
  server.intercept = (request, operation) => (operation === "session.abort" ? stopped() : intercept(request, operation))
  await openPaused(["One", "Two", "Three"], { server })
  screen.getAllByRole("button", { name: "Send now" }).at(-1)!.click()
  await vi.waitFor(() => expect(sent).toEqual(["Three"]))
  rest()
  await see("2 messages queued")
  await see("Paused")
  expect([sent, stopped.mock.calls]).toEqual([["Three"], []])
})

it("goes on with all that wait at one press", async () => {
  const { server, sent, rest } = working()
  rest()
  await openPaused(["One", "Two"], { server })
  screen.getByRole("button", { name: "Go on" }).click()
  await vi.waitFor(() => expect(sent).toEqual(["One"]))
  rest()
  await vi.waitFor(() => expect(sent).toEqual(["One", "Two"]))
})

it("keeps the place of a prompt that is changed: what stands behind it waits until it is sent again or dropped", async () => {
  queued("One", "Two", "Three")
  const { server, sent, rest } = working()
  const { history } = await open(server)
  await see("3 messages queued")
  const { write } = await editor()
  const edit = (at: number) => screen.getAllByRole("button", { name: "Edit" })[at]!.click()
  edit(0)
  const written = () => document.querySelector("[data-component=prompt-input]")?.textContent
  await vi.waitFor(() => expect(written()).toBe("One"))
  await see("Being edited")
  rest()
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(sent).toEqual([])
  write("First")
  await vi.waitFor(() => expect(sent).toEqual(["First"]))
  edit(0)
  await vi.waitFor(() => expect(written()).toBe("Two"))
  screen.getAllByRole("button", { name: "Remove from the queue" })[0]!.click()
  await vi.waitFor(() => expect(written()).toBe(""))
  expect(JSON.stringify(history.entries("normal"))).toContain("Two")
  rest()
  await vi.waitFor(() => expect(sent).toEqual(["First", "Three"]))
})

it("keeps a prompt whose file can't be attached, also when Enter came while that was being read", async () => {
  const { server, sent, rest } = working()
  rest()
  await open(server)
  const { type, press } = await editor()
  type("What is this?")
  const files = [new File([new Uint8Array([0, 159, 146, 150, 0, 1])], "unknown.bin")]
  fireEvent.drop(document.body, { dataTransfer: { files, types: ["Files"], getData: () => "" } })
  press("Enter")
  await see("can be attached")
  await new Promise((resolve) => setTimeout(resolve, 300))
  const field = document.querySelector("[data-component=prompt-input]")
  expect([field?.textContent, sent]).toEqual(["What is this?", []])
})

it("doesn't take a queued strategy for one that the user has emptied: it needs no words", async () => {
  const strategy = { ids: ["review"], depth: "quick", mode: "plan", scope: { kind: "project" } }
  storeQueues({ items: { [info.id]: waiting(info.id, [""]).map((item) => ({ ...item, strategy })) } })
  const { server } = working()
  await open(server)
  await see("1 message queued")
  await editor()
  screen.getByRole("button", { name: "Edit" }).click()
  await see("Being edited")
  await new Promise((resolve) => setTimeout(resolve, EMPTIED_PROMPT_MS + 200))
  expect(document.body.textContent).toContain("1 message queued")
})

it("lets a queued prompt that is being changed wait on when an undo puts another one into the field", async () => {
  queued("Next")
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Asked.")), {}, text("Answered."))
  const { server, answers, rest } = working()
  server.memory.store({ messages: talk.messages })
  answers.set("session.revert", { ...info, revert: { messageID: talk.messages[0]!.info.id } })
  const { command, sync } = await open(server)
  await see("1 message queued")
  await editor()
  const written = () => document.querySelector("[data-component=prompt-input]")?.textContent
  screen.getByRole("button", { name: "Edit" }).click()
  await vi.waitFor(() => expect(written()).toBe("Next"))
  await see("Being edited")
  rest()
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  await vi.waitUntil(() => !sync().session.data.session_working(info.id))
  command.trigger("session.undo")
  await vi.waitFor(() => expect(written()).toBe("Asked."))
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("Being edited"))
  await see("1 message queued")
})

it.each([
  ["Stop and send", "a command of the user's own runs alone", []],
  ["Send now", "the agent's turn goes on beside the user's command", [text("Asked.")]],
])("offers to %j where %s", async (label, _, asked) => {
  queued("Next")
  const talk = conversation(info.id as SessionID)
  const running = { finish: undefined, time: { created: Date.now() } }
  if (asked.length) talk.answer(talk.user(...asked), running, text("Let me see."))
  talk.answer(talk.user(ownCommand), running, tool("bash", { status: "running" }))
  const { server } = working()
  server.memory.store({ messages: talk.messages })
  await open(server)
  await vi.waitFor(() => screen.getByRole("button", { name: label }))
})

it.each([
  ["a refused call", tool("bash", { status: "error", refusal: "rejected" } as object)],
  ["a question without an answer", tool("question", { status: "error", error: "The user dismissed it" } as object)],
])("pauses behind a turn that has ended with %s", async (_, call) => {
  queued("Next")
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Asked.")), {}, text("Let me see."), call)
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  rest()
  await open(server)
  await see("Paused")
  expect(sent).toEqual([])
})

it("sends what is written after a refusal, while another call of the answer still runs, as soon as that has ended", async () => {
  const talk = conversation(info.id as SessionID)
  const asked = talk.user(text("Asked."))
  const refused = tool("bash", { status: "error", refusal: "rejected" } as object)
  talk.answer(asked, { time: { created: asked.time.created } }, text("Let me see."), refused)
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  const { sync } = await open(server)
  await see("Let me see.")
  await vi.waitUntil(() => sync().session.data.session_working(info.id))
  const { write } = await editor()
  write("Next")
  await see("1 message queued")
  expect(sent).toEqual([])
  rest()
  await vi.waitUntil(() => sent.length)
  expect(sent).toEqual(["Next"])
})

it("sends a prompt that was taken back as it was sent first: in its mode, with its skill", async () => {
  const talk = conversation(info.id as SessionID)
  const skill = { ...text("Use it"), synthetic: true, metadata: { corvaneSkill: "tidy" } }
  const planned = talk.user(text("Plan it"), skill)
  talk.answer(planned, {}, text("A plan."))
  const { server, sent, rest } = working()
  const agents = ["build", "plan"].map((name) => ({ name, mode: "primary", permission: [] }))
  const messages = talk.messages.map(({ info, parts }) => ({
    info: info.id === planned.id ? { ...info, agent: "plan" } : info,
    parts,
  }))
  server.memory.store({ messages: messages as typeof talk.messages })
  const { intercept } = server
  let body = {}
  server.intercept = async (request, operation) => {
    if (operation === "app.agents") return Response.json(agents)
    if (operation === "session.revert") {
      const taken = { ...info, revert: await request.json() }
      server.publish({ type: "session.updated", properties: { sessionID: info.id, info: taken } }, info.directory)
      return Response.json(taken)
    }
    if (operation === "session.unrevert") {
      server.publish({ type: "session.updated", properties: { sessionID: info.id, info } }, info.directory)
      return Response.json(info)
    }
    if (operation === "session.promptAsync") body = await request.clone().json()
    return intercept(request, operation)
  }
  rest()
  const { command } = await open(server)
  await see("A plan.")
  const { press, write } = await editor()
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  write("/undo")
  const written = () => document.querySelector("[data-component=prompt-input]")?.textContent
  await vi.waitFor(() => expect(written()).toBe("Plan it"))
  write("Plan it/redo") // the caret stands there
  await vi.waitFor(() => expect(written()).toBe(""))
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  write("/undo")
  await vi.waitFor(() => expect(written()).toBe("Plan it"))
  press("Enter") // pressed twice for the command
  // nothing is left to be undone: as a prompt the word would make final what was
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && disabled))
  write("/undo more")
  await see("/undo isn’t available right now")
  expect([written(), sent]).toEqual(["/undo more", []])
  write("Plan it /undo")
  expect([written(), sent]).toEqual(["Plan it /undo", []])
  write("Plan it")
  await vi.waitUntil(() => sent.length)
  expect(body).toMatchObject({ agent: "plan" })
  expect(JSON.stringify(body)).toContain('"corvaneSkill":"tidy"')
})

it("takes the next step back also behind a command that was taken back", async () => {
  const talk = conversation(info.id as SessionID)
  talk.user(text("First."))
  talk.user({ ...text("Look at it"), metadata: { corvaneLine: "/look here" } })
  const { server, answers, rest } = working()
  server.memory.store({ messages: talk.messages })
  answers.set("command.list", [{ name: "look", template: "Look at it" }])
  const { intercept } = server
  server.intercept = async (request, operation) => {
    if (operation !== "session.revert") return intercept(request, operation)
    const taken = { ...info, revert: await request.json() }
    server.publish({ type: "session.updated", properties: { sessionID: info.id, info: taken } }, info.directory)
    return Response.json(taken)
  }
  rest()
  const { command } = await open(server)
  const { write } = await editor()
  const written = () => document.querySelector("[data-component=prompt-input]")?.textContent
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  command.trigger("session.undo")
  await vi.waitFor(() => expect(written()).toBe("/look here"))
  await vi.waitUntil(() => command.options.some(({ id, disabled }) => id === "session.undo" && !disabled))
  write("/look here /undo")
  await vi.waitFor(() => expect(written()).toBe("First."))
  expect(server.requests.join()).not.toContain(`/${info.id}/command`)
})

it("sends nothing to another agent than the chosen one, when that has dropped out", async () => {
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Read it.")), {}, text("It is read."))
  const { server, sent, rest } = working()
  const messages = talk.messages.map(({ info, parts }) => ({ info: { ...info, agent: "reader" }, parts }))
  server.memory.store({ messages })
  rest()
  await open(server)
  await see("It is read.")
  await see("reader · not available")
  const { write } = await editor()
  write("And now?")
  await see("This agent’s file is gone or has a fault")
  expect(sent).toEqual([])
})

it("never sends what another window has taken out of the queue", async () => {
  queued("Removed elsewhere", "Kept")
  const { server, sent, rest } = working()
  await open(server)
  await see("Removed elsewhere")
  queued("Kept")
  rest()
  await vi.waitUntil(() => sent.length)
  expect(sent).toEqual(["Kept"])
})

it("goes on where another window has ended with a prompt on its way", async () => {
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Asked.")), {}, text("Answered."))
  const [lost, next] = waiting(info.id, ["Asked.", "Next"])
  const id = talk.messages[0]!.info.id
  const items = { [info.id]: [{ ...lost, id }, next] }
  storeQueues({ items })
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  await open(server)
  await see("2 messages queued")
  storeQueues({ items, failed: { [info.id]: id } })
  rest()
  await vi.waitUntil(() => sent.length)
  expect(sent).toEqual(["Next"])
})

it.each(["when the server is back that couldn't say it before", "that the server took its time for"])(
  "learns that a prompt has arrived %s",
  async (how) => {
    const isLate = how.includes("time")
    const talk = conversation(info.id as SessionID)
    const asked = talk.user(text("Asked."))
    talk.answer(asked, {}, text("Answered."))
    const [lost] = waiting(info.id, ["Asked."])
    storeQueues({ items: { [info.id]: [{ ...lost, id: asked.id }] }, failed: { [info.id]: asked.id } })
    const server = new FakeServer()
    server.memory.store({ sessions: [info as never], messages: isLate ? [] : talk.messages })
    let isAway = !isLate
    server.intercept = (_, operation) =>
      isAway && operation === "session.message" ? Response.json({ name: "Away", data: {} }, { status: 503 }) : undefined
    await open(server)
    await see("Not sent")
    const questions = () => server.requests.filter((request) => request.includes(asked.id)).length
    await vi.waitUntil(() => questions() >= (isLate ? 2 : 1))
    await new Promise((resolve) => setTimeout(resolve, 100))
    isAway = false
    server.memory.store({ messages: talk.messages })
    if (isLate) server.publish({ type: "message.updated", properties: { sessionID: info.id, info: asked } }, "/project")
    else server.cut()
    await vi.waitFor(() => expect(document.body.textContent).not.toContain("Not sent"), { timeout: 5000 })
  },
)

it.each(["", ", also one whose session isn't shown any more"])(
  "keeps a prompt on its way when the page ends%s",
  async (isLeft) => {
    const talk = conversation(info.id as SessionID)
    talk.answer(talk.user(text("Asked.")), {}, text("Answered."))
    const messageID = talk.messages[0]!.info.id
    const server = new FakeServer()
    server.memory.store({ sessions: [info as never] })
    const { sync, tabs, navigate } = await open(server)
    await screen.findByRole("textbox")
    const answer = Promise.withResolvers<void>()
    const request = () => answer.promise as Promise<never>
    const sending = sendFollowupDraft({
      api: { prompt: request, command: request },
      sync: { data: { command: [] }, session: sync().session } as never,
      serverSync: sync(),
      now: Date.now,
      isStored: async () => false,
      draft: waiting(info.id, ["Asked."])[0] as never,
      messageID,
    })
    if (isLeft) {
      navigate("/")
      await vi.waitUntil(() => !screen.queryByRole("textbox", { name: "Message" }))
    }
    dispatchEvent(new Event("pagehide"))
    expect(Object.values(localStorage).join()).toContain(`"failed":{"${info.id}":"${messageID}"}`)
    if (isLeft) tabs.select(tabs.store[0]!)
    await see("Not sent")
    server.memory.store({ messages: talk.messages })
    answer.resolve()
    await sending
    await vi.waitFor(() => expect(document.body.textContent).not.toContain("Not sent"), { timeout: 5000 })
  },
)

it("goes on with a queue whose folder no page shows, also in a window that starts before the server", async () => {
  queued("First", "Second")
  const { server, sent, rest } = working()
  await open(server)
  await see("First")
  cleanup()
  const { intercept } = server
  server.intercept = (request, operation) =>
    operation === "global.health" ? undefined : Response.json({ name: "Away", data: {} }, { status: 503 })
  const opened = useInApplication(() => ({}), { server })
  await new Promise((resolve) => setTimeout(resolve, 500))
  server.intercept = intercept
  await opened
  rest()
  await vi.waitUntil(() => sent.length === 1)
  rest()
  await vi.waitUntil(() => sent.length === 2)
  expect(sent).toEqual(["First", "Second"])
})

it("leaves the conversation and what is being written as they were when a message can't be taken back", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.user(text("Asked."))
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  const refusing = Promise.withResolvers<void>()
  server.intercept = async (_, operation) => {
    if (operation !== "session.revert") return undefined
    await refusing.promise
    return Response.json({ name: "Broken", data: {} }, { status: 500 })
  }
  const { sync } = await open(server)
  const editor = await vi.waitUntil(() => document.querySelector<HTMLElement>("[data-component=prompt-input]"))
  editor.textContent = "Half written"
  editor.dispatchEvent(new Event("input"))
  ;(await screen.findByLabelText("Undo this message and all after it")).click()
  await vi.waitFor(() => expect(editor.textContent).toBe("Asked."))
  refusing.resolve()
  await see("Request failed")
  expect(editor.textContent).toBe("Half written")
  expect(sync().session.get(info.id)?.revert).toBeUndefined()
})

it("keeps a prompt that was taken back when the server starts anew before it has answered", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  const { id: messageID } = talk.user(text("Asked."))
  server.memory.store({ sessions: [info as never], messages: talk.messages })
  const asked: unknown[] = []
  server.intercept = async (request, operation) => {
    if (operation !== "session.revert") return undefined
    asked.push(await request.json())
    if (asked.length === 1) throw new TypeError("Failed to fetch")
    return Response.json({ ...info, revert: { messageID } })
  }
  await open(server)
  const editor = await vi.waitUntil(() => document.querySelector<HTMLElement>("[data-component=prompt-input]"))
  ;(await screen.findByLabelText("Undo this message and all after it")).click()
  await vi.waitUntil(() => asked.length === 2)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect([editor.textContent, document.body.textContent.includes("Request failed")]).toEqual(["Asked.", false])
})

it("goes on once with the chosen model in place of a turn that waits long, and holds back what is queued", async () => {
  queued("Then test it")
  const talk = conversation(info.id as SessionID, { providerID: "test", modelID: "busy" })
  const error = { name: "MessageAbortedError", data: { message: "Stopped" } } as const
  talk.answer(talk.user(text("Asked.")), { error }, text("Half"))
  const { server, sent, rest } = working()
  server.memory.store({ messages: talk.messages })
  const { intercept } = server
  server.intercept = async (request, operation) => {
    if (operation === "session.abort") return (rest(), Response.json(true))
    // time enough for the queue to find the session at rest
    if (operation === "session.promptAsync") await new Promise((resolve) => setTimeout(resolve, 200))
    return intercept(request, operation)
  }
  await open(server)
  await see("Half")
  const status = { type: "retry", attempt: 1, message: "Limit", next: Date.now() + 60_000 }
  server.publish({ type: "session.status", properties: { sessionID: info.id, status } }, info.directory)
  const button = await screen.findByRole("button", { name: /^Continue now with/ })
  button.click()
  button.click()
  await vi.waitUntil(() => sent.length)
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("Paused"))
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(sent).toEqual(["Go on."])
  expect(document.body.textContent).not.toContain("Paused")
})

it("goes on with an audit as one that changes nothing, though the user works in another mode", async () => {
  const talk = conversation(info.id as SessionID, { providerID: "test", modelID: "busy" })
  const audit = talk.user({ ...text("/audit"), metadata: { corvaneWorkflowAgent: true } })
  talk.answer(audit, {}, text("Half"))
  const messages = talk.messages.map(({ info, parts }) => ({ info: { ...info, agent: "plan" }, parts }))
  const { server, answers } = working()
  server.memory.store({ messages: messages as typeof talk.messages })
  answers.set(
    "app.agents",
    ["build", "plan"].map((name) => ({ name, mode: "primary", permission: [] })),
  )
  const { intercept } = server
  const agents: string[] = []
  server.intercept = async (request, operation) => {
    if (operation === "session.abort") return Response.json(true)
    if (operation === "session.promptAsync") agents.push((await request.clone().json()).agent)
    return intercept(request, operation)
  }
  await open(server)
  await see("Half")
  const status = { type: "retry", attempt: 1, message: "Limit", next: Date.now() + 60_000 }
  server.publish({ type: "session.status", properties: { sessionID: info.id, status } }, info.directory)
  ;(await screen.findByRole("button", { name: /^Continue now with/ })).click()
  await vi.waitUntil(() => agents.length)
  expect(agents).toEqual(["plan"])
})

it("tells of a usage limit once, when nobody writes, and of the other kind apart from that", async () => {
  const server = new FakeServer()
  server.memory.store({ sessions: [info as never] })
  await open(server)
  const retry = (reason: string, provider: string, title: string) => {
    const action = { reason, provider, title, message: "Pay", label: "Upgrade", link: "" }
    const status = { type: "retry", attempt: 1, message: "Limit", next: 0, action }
    server.publish({ type: "session.status", properties: { sessionID: info.id, status } }, info.directory)
  }
  retry("free_tier_limit", "other", "Foreign limit")
  fireEvent.keyDown(document.body, { key: "Shift" })
  retry("account_rate_limit", "kestrune", "First limit")
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(document.body.textContent).not.toContain("First limit") // who writes loses no letters to a dialog
  await see("First limit")
  screen.getByText("Upgrade").click()
  await vi.waitFor(() => expect(document.querySelector("[data-component=dialog-v2]")).toBeNull())
  retry("account_rate_limit", "kestrune", "Same limit")
  retry("free_tier_limit", "kestrune-brisk", "Free limit")
  await see("Free limit")
})

it("keeps the rest of a sentence for its prompt when requests take the field's place, until the user goes elsewhere", async () => {
  const server = new FakeServer()
  server.memory.store({ sessions: [info as never] })
  const { command } = await open(server)
  const editor = () => document.querySelector<HTMLElement>("[data-component=prompt-input]")
  const field = await vi.waitUntil(editor)
  await vi.waitUntil(() => server.listeners)
  const press = (key: string, ctrlKey = false) => fireEvent.keyDown(document.activeElement!, { key, ctrlKey })
  const tell = (type: EventType, properties: object) => server.publish({ type, properties }, info.directory)
  field.focus()
  await vi.waitUntil(() => press("f")) // until the page is shown, keys are held back for it
  field.textContent = "Half"
  setCursorPosition(field, 4)
  field.dispatchEvent(new Event("input"))
  const permission = { id: "per_1", sessionID: info.id, permission: "bash", patterns: [], always: [], metadata: {} }
  tell("permission.asked", permission)
  await vi.waitUntil(() => !editor())
  for (const letter of " a lnie") press(letter)
  press("Backspace", true)
  const questions = [{ question: "Where?", header: "", options: [{ label: "Here", description: "" }] }]
  tell("question.asked", { id: "que_1", sessionID: info.id, questions })
  tell("permission.replied", { sessionID: info.id, requestID: permission.id, reply: "once" })
  const answer = await screen.findByRole("radio", { name: "Here" })
  await new Promise(requestAnimationFrame)
  for (const letter of "linw") press(letter)
  for (const key of ["Backspace", "e", "Enter"]) press(key)
  command.trigger("input.focus")
  expect(document.activeElement).toBe(answer)
  press("y")
  tell("question.rejected", { sessionID: info.id, requestID: "que_1" })
  await vi.waitFor(() => expect(editor()?.textContent).toBe("Half a line"))
})

it("goes on with the agent that carries a plan out once that is accepted, also when the user has left meanwhile", async () => {
  const server = new FakeServer()
  const talk = conversation(info.id as SessionID)
  talk.answer(talk.user(text("Plan it.")), {}, tool("plan_exit", { status: "running" }))
  const [call] = talk.messages.at(-1)!.parts
  const messages = talk.messages.map(({ info, parts }) => ({ info: { ...info, agent: "plan" }, parts }))
  server.memory.store({ sessions: [info, { ...info, id: "ses_b", title: "Other" }] as never[], messages })
  const accepted = Promise.withResolvers<void>()
  const options = ["Yes", "No"].map((label) => ({ label, description: "" }))
  const questions = [{ question: "Carry it out?", header: "Plan", custom: false, options }]
  const request = { id: "que_1", sessionID: info.id, questions, tool: call }
  server.intercept = (_, operation) => {
    if (operation === "question.list") return Response.json([request])
    if (operation === "app.agents")
      return Response.json(["build", "plan"].map((name) => ({ name, mode: "primary", permission: [], options: {} })))
    return operation === "question.reply" ? accepted.promise.then(() => Response.json(true)) : undefined
  }
  const { tabs } = await open(server)
  await see("Carry it out?")
  screen.getByRole("radio", { name: "Yes" }).click()
  const chosen = () => /"ses_a":{"agent":"(\w+)"/.exec(Object.values(localStorage).join())?.[1]
  await vi.waitFor(() => expect(chosen()).toBe("plan"))
  await vi.waitUntil(() => !document.querySelector("[data-fresh]"))
  screen.getByRole("button", { name: "Submit" }).click()
  tabs.select(tabs.addSessionTab({ server: "sidecar", sessionId: "ses_b" }))
  await vi.waitUntil(() => !screen.queryByText("Carry it out?"))
  accepted.resolve()
  await vi.waitFor(() => expect(chosen()).toBe("build"))
})

it("takes over what waits in the other sessions of a renamed folder, also when the server tells of them late", async () => {
  const other = { ...info, id: "ses_b", title: "Other" }
  storeQueues({ items: { [other.id]: waiting(other.id, ["Waits"]) }, paused: { [other.id]: true } })
  const server = new FakeServer()
  server.memory.store({ sessions: [info, other] as never })
  const told = Promise.withResolvers<void>()
  let isRenamed = false
  server.intercept = async (request, operation) => {
    if (isRenamed && operation === "session.get" && request.url.includes(other.id)) await told.promise
    return undefined
  }
  const { sync, tabs } = await open(server)
  await vi.waitUntil(() => server.listeners)
  await sync().session.resolve(other.id)
  const project = { id: "p", worktree: "/project", sandboxes: [], time: { created: 1, updated: 1 } }
  server.publish({ type: "project.updated", properties: project })
  await vi.waitUntil(() => sync().data.project.length)
  isRenamed = true
  server.memory.store({ sessions: [info, other].map((one) => ({ ...one, directory: "/renamed" })) as never })
  server.publish({ type: "project.updated", properties: { ...project, worktree: "/renamed" } })
  await vi.waitFor(() => expect(sync().session.get(info.id)?.directory).toBe("/renamed"))
  await vi.waitUntil(() => document.querySelector("[data-component=prompt-input]"))
  await new Promise((resolve) => setTimeout(resolve, 100)) // the new folder's page has looked by then
  told.resolve()
  await vi.waitFor(() => expect(sync().session.get(other.id)?.directory).toBe("/renamed"))
  tabs.select(tabs.addSessionTab({ server: "sidecar", sessionId: other.id }))
  await see("Waits")
})

// The API that the page calls, whatever generation a server is of, and its client for servers of the second.
import { createClient, failureMessage, readEvents, type Client, type ClientOptions } from "../../contract/client.ts"
import type { Agent } from "../../contract/agent.ts"
import type { Config } from "../../contract/config.ts"
import type { FileDiff } from "../../contract/file-diff.ts"
import type { ModelRef, PromptPart } from "../../contract/message.ts"
import type { Paths, VcsInfo } from "../../contract/operations/instance.ts"
import type { PermissionReply, PermissionRequest } from "../../contract/permission.ts"
import type { Project } from "../../contract/project.ts"
import type { ListResult } from "../../contract/provider.ts"
import type { ShellEntry } from "../../contract/pty.ts"
import type { QuestionRequest } from "../../contract/question.ts"
import { isRecord } from "../../contract/record.ts"
import { routes, secondRoutes, type Route } from "../../contract/routes.ts"
import type { Session, SessionStatus } from "../../contract/session.ts"
import { settings } from "./settings.ts"
import { credentialHeaders, type Endpoint } from "./connection.ts"
import type {
  AdmittedInput,
  AgentV2,
  EventV2,
  FileEntry,
  IntegrationMethod,
  Located,
  Location,
  Mention,
  ModelReference,
  ModelV2,
  Page,
  PermissionRequestV2,
  ProviderV2,
  SessionMessageV2,
  SessionV2,
  SignInAttempt,
  Terminal,
} from "./records.ts"

interface ApiOptions {
  readonly baseUrl: string
  readonly fetch?: typeof fetch
  readonly headers?: Readonly<Record<string, string>>
}
interface RequestOptions {
  readonly signal?: AbortSignal
  readonly headers?: Readonly<Record<string, string>>
}

/** Why a call failed. With an error answer, `cause` has its status and decoded body. */
export class ClientError extends Error {
  /** "Transport": no answer came. "Status": an error answer. "Answer": one that makes no sense. */
  readonly reason: "Transport" | "Status" | "Answer"
  constructor(reason: ClientError["reason"], message: string, cause: unknown) {
    super(message, { cause })
    this.name = "ClientError"
    this.reason = reason
  }
}

type Gives = "answer" | "data" | "nothing" | "bytes" | "events"
/** The contract's name for it. Those that our own server doesn't have stand here in full. */
type RouteName = Extract<keyof typeof routes, `v2.${string}`> | `${Route["method"]} /${string}`
interface Operation<Input = any, Output = any> {
  readonly route: RouteName
  readonly body: ReadonlyArray<string>
  readonly gives: Gives
  /** Never there: what the operation takes and gives. */
  readonly types?: [Input, Output]
}
type Fields = Record<string, unknown>

const operation =
  (gives: Gives) =>
  <Input = Fields, Output = unknown>(route: RouteName, ...body: string[]): Operation<Input, Output> => ({
    route,
    body,
    gives,
  })
const answer = operation("answer")
const data = operation("data")
const nothing = <Input = Fields>(route: RouteName, ...body: string[]) =>
  operation("nothing")<Input, void>(route, ...body)
const bytes = <Input>(route: RouteName) => operation("bytes")<Input, Uint8Array<ArrayBuffer>>(route)
const events = <Input, Event>(route: RouteName) => operation("events")<Input, AsyncGenerator<Event, void>>(route)

interface At {
  location?: Location
}
interface Of {
  sessionID: string
}
interface Submitted<Model = ModelReference> extends Of {
  /** The message's. */
  id?: string
  agent?: string
  model?: Model
}
/** Files by their address, which may be a data URL. */
export interface PromptInput {
  text: string
  files?: { uri: string; name?: string; mention?: Mention }[]
  agents?: { name: string; mention?: Mention }[]
}

/** The route, and the members of its body. Of an input only the fields that they name are sent. */
const operations = {
  health: {
    get: answer<void, { healthy: boolean; version: string; pid?: number }>("v2.health.get"),
    stop: answer("POST /api/service/stop", "instanceID"),
  },
  server: { get: answer<void>("GET /api/server") },
  location: { get: answer("v2.location.get") },
  agent: { list: answer<At, Located<ReadonlyArray<Agent | AgentV2>>>("v2.agent.list") },
  plugin: { list: answer("v2.plugin.list") },
  session: {
    list: answer<
      {
        workspace?: string
        limit?: number
        order?: "asc" | "desc"
        search?: string
        /** Null: only sessions without a parent. */
        parentID?: string | null
        directory?: string
        project?: string
        subpath?: string
        cursor?: string
      },
      Page<SessionV2>
    >("v2.session.list"),
    create: data<At & { id?: string; agent?: string; model?: ModelReference }, SessionV2>(
      "v2.session.create",
      "id",
      "agent",
      "model",
      "location",
    ),
    active: data<void, Record<string, { type: string }>>("v2.session.active"),
    get: data<Of, SessionV2>("v2.session.get"),
    remove: nothing<Of & Location>("v2.session.remove"),
    fork: data<Of & { messageID?: string }, SessionV2>("v2.session.fork", "messageID"),
    switchAgent: nothing<Of & { agent: string }>("v2.session.switchAgent", "agent"),
    switchModel: nothing<Of & { model: ModelReference }>("v2.session.switchModel", "model"),
    rename: nothing<Of & Location & { title: string }>("v2.session.rename", "title"),
    move: nothing("v2.session.move", "directory", "workspaceID"),
    prompt: data<
      Submitted<ModelRef | ModelReference> &
        PromptInput &
        Location & {
          metadata?: Fields
          delivery?: string
          resume?: boolean
          /** These three are for servers of the first generation. The parts stand in place of text, files and agents. */
          variant?: string
          system?: string
          parts?: PromptPart[]
        },
      AdmittedInput
    >("v2.session.prompt", "id", "text", "files", "agents", "metadata", "delivery", "resume"),
    command: data<
      Submitted & { command: string; arguments?: string; delivery?: string } & Pick<PromptInput, "files" | "agents">,
      AdmittedInput
    >("v2.session.command", "id", "command", "arguments", "agent", "model", "files", "agents", "delivery", "resume"),
    skill: nothing("v2.session.skill", "id", "skill", "resume"),
    synthetic: data("v2.session.synthetic", "id", "text", "description", "metadata", "delivery", "resume"),
    shell: nothing<Submitted<ModelRef | ModelReference> & { command: string }>("v2.session.shell", "id", "command"),
    compact: data<Submitted<ModelRef | ModelReference>, AdmittedInput>("v2.session.compact", "id"),
    wait: nothing("v2.session.wait"),
    revert: {
      stage: data<Of & { messageID: string; files?: boolean }, { messageID: string }>(
        "v2.session.revert.stage",
        "messageID",
        "files",
      ),
      clear: nothing<Of>("v2.session.revert.clear"),
      commit: nothing<Of>("v2.session.revert.commit"),
    },
    context: data("v2.session.context"),
    pending: { list: data("v2.session.pending") },
    instructions: {
      entry: {
        list: data("v2.session.instructions.list"),
        put: nothing("v2.session.instructions.put", "value"),
        remove: nothing("v2.session.instructions.remove"),
      },
    },
    generate: data("v2.session.generate", "prompt"),
    log: events<Of & { after?: number; follow?: boolean }, unknown>("v2.session.log"),
    interrupt: nothing<Of>("v2.session.interrupt"),
    background: nothing("v2.session.background"),
    message: data<Of & { messageID: string }, SessionMessageV2>("v2.session.message"),
  },
  message: {
    list: answer<Of & { limit?: number; order?: "asc" | "desc"; cursor?: string }, Page<SessionMessageV2>>(
      "v2.session.messages",
    ),
  },
  model: {
    list: answer<At, Located<ModelV2[]>>("v2.model.list"),
    default: answer<At, Located<ModelReference | null>>("v2.model.default"),
  },
  generate: { text: data("POST /api/generate?location", "prompt", "model") },
  provider: {
    list: answer<At, Located<ListResult | ReadonlyArray<ProviderV2>>>("v2.provider.list"),
    get: answer("v2.provider.get"),
  },
  integration: {
    list: answer("v2.integration.list"),
    get: answer<
      At & { integrationID: string },
      Located<{ id: string; name: string; methods: IntegrationMethod[]; connections: unknown[] }>
    >("v2.integration.get"),
    wellknown: { add: nothing("POST /api/experimental/integration/wellknown?location", "url") },
    connect: {
      key: nothing<At & { integrationID: string; key: string; label?: string }>(
        "v2.integration.connect.key",
        "key",
        "label",
      ),
    },
    oauth: {
      connect: answer<
        At & { integrationID: string; methodID: string; inputs?: Record<string, string>; label?: string },
        Located<SignInAttempt>
      >("v2.integration.connect.oauth", "methodID", "inputs", "label"),
      status: answer<
        At & { integrationID: string; attemptID: string },
        Located<{ status: string; message?: string; time?: SignInAttempt["time"] }>
      >("v2.integration.oauth.status"),
      complete: nothing<At & { integrationID: string; attemptID: string; code?: string }>(
        "v2.integration.oauth.complete",
        "code",
      ),
      cancel: nothing<At & { integrationID: string; attemptID: string }>("v2.integration.oauth.cancel"),
    },
    command: {
      connect: answer("POST /api/integration/:integrationID/connect/command?location", "methodID", "label"),
      status: answer("GET /api/integration/:integrationID/connect/command/:attemptID?location"),
      cancel: nothing("DELETE /api/integration/:integrationID/connect/command/:attemptID?location"),
    },
  },
  mcp: {
    list: answer<At, Located<{ name: string; status: { status: string } }[]>>("v2.mcp.list"),
    add: nothing("v2.mcp.add", "config"),
    remove: nothing("v2.mcp.remove"),
    connect: nothing<At & { server: string }>("v2.mcp.connect"),
    disconnect: nothing<At & { server: string }>("v2.mcp.disconnect"),
    resource: {
      catalog: answer<At, Located<{ resources: { server: string; uri: string }[] }>>("v2.mcp.resource.catalog"),
    },
  },
  credential: {
    update: nothing("v2.credential.update", "label"),
    remove: nothing("v2.credential.remove"),
  },
  project: {
    list: answer<void, Project[]>("v2.project.list"),
    current: answer<At, { id: string; directory: string }>("v2.project.current"),
    directories: answer<At & { projectID: string }, { directory: string }[]>("v2.project.directories"),
  },
  form: {
    request: { list: answer("GET /api/form/request?location") },
    list: data("GET /api/session/:sessionID/form"),
    create: data("POST /api/session/:sessionID/form", "id", "title", "metadata", "fields"),
    get: data("GET /api/session/:sessionID/form/:formID"),
    state: data("GET /api/session/:sessionID/form/:formID/state"),
    reply: nothing("POST /api/session/:sessionID/form/:formID/reply", "answer"),
    cancel: nothing("POST /api/session/:sessionID/form/:formID/cancel"),
  },
  permission: {
    request: {
      list: answer<At, Located<ReadonlyArray<PermissionRequest | PermissionRequestV2>>>("v2.permission.request.list"),
    },
    saved: {
      list: data("v2.permission.saved.list"),
      remove: nothing("v2.permission.saved.remove"),
    },
    create: data("v2.session.permission.create", "id", "action", "resources", "save", "metadata", "source", "agent"),
    list: data("v2.session.permission.list"),
    get: data("v2.session.permission.get"),
    reply: nothing<At & Of & { requestID: string; reply: PermissionReply; message?: string }>(
      "v2.session.permission.reply",
      "reply",
      "message",
    ),
  },
  file: {
    read: bytes<At & { path: string }>("v2.fs.read"),
    list: answer<At & { path?: string }, Located<FileEntry[]>>("v2.fs.list"),
    find: answer<
      At & { query: string; type?: "file" | "directory"; limit?: number },
      Located<{ path: string; type: string }[]>
    >("v2.fs.find"),
  },
  command: { list: answer<At, Located<unknown[]>>("v2.command.list") },
  skill: { list: answer("v2.skill.list") },
  event: { subscribe: events<void, EventV2>("v2.event.subscribe") },
  pty: {
    list: answer<At, Located<Terminal[]>>("v2.pty.list"),
    create: answer<
      At & { command?: string; args?: string[]; cwd?: string; title?: string; env?: Record<string, string> },
      Located<Terminal>
    >("v2.pty.create", "command", "args", "cwd", "title", "env"),
    get: answer<At & { ptyID: string }, Located<Terminal>>("v2.pty.get"),
    update: answer<At & { ptyID: string; title?: string; size?: { rows: number; cols: number } }, Located<Terminal>>(
      "v2.pty.update",
      "title",
      "size",
    ),
    remove: nothing<At & { ptyID: string }>("v2.pty.remove"),
  },
  shell: {
    list: answer("GET /api/shell?location"),
    create: answer("POST /api/shell?location", "command", "cwd", "timeout", "metadata"),
    get: answer("GET /api/shell/:id?location"),
    timeout: answer("PATCH /api/shell/:id/timeout?location", "timeout"),
    output: answer("GET /api/shell/:id/output?location&cursor&limit"),
    remove: nothing("DELETE /api/shell/:id?location"),
  },
  question: {
    request: { list: answer<At, Located<ReadonlyArray<QuestionRequest>>>("v2.question.request.list") },
    list: data("v2.session.question.list"),
    reply: nothing<Of & { requestID: string; answers: ReadonlyArray<ReadonlyArray<string>> }>(
      "v2.session.question.reply",
      "answers",
    ),
    reject: nothing<Of & { requestID: string }>("v2.session.question.reject"),
  },
  reference: { list: answer<At, Located<unknown[]>>("v2.reference.list") },
  projectCopy: {
    create: answer("v2.projectCopy.create", "strategy", "directory", "name"),
    remove: nothing("v2.projectCopy.remove", "directory", "force"),
    refresh: nothing("v2.projectCopy.refresh"),
  },
  vcs: {
    status: answer<At, Located<unknown[]>>("v2.vcs.status"),
    diff: answer<At & { mode: "working" | "branch"; context?: number }, Located<FileDiff[]>>("v2.vcs.diff"),
  },
  debug: {
    location: {
      list: answer<void>("GET /api/debug/location"),
      evict: nothing("DELETE /api/debug/location?location"),
    },
  },
}

type Call<Input, Output> = [Input] extends [void]
  ? (options?: RequestOptions) => Output
  : {} extends Input
    ? (input?: Input, options?: RequestOptions) => Output
    : (input: Input, options?: RequestOptions) => Output
type Group<Operations> = {
  [Name in keyof Operations]: Operations[Name] extends Operation<infer Input, infer Output>
    ? Call<Input, Output extends AsyncGenerator ? Output : Promise<Output>>
    : Group<Operations[Name]>
}
/** The operations by group: `api.session.get({ sessionID })`. Every failure rejects. */
export type Api = Group<typeof operations>

/** What the page asks, whatever generation the server is of: what only the first one tells is nothing to the second. */
export interface PageApi extends Api {
  readonly session: Api["session"] & {
    /** Rejects when the server doesn't say. */
    isStored(input: Of & { messageID: string }, options?: RequestOptions): Promise<boolean>
    /** The newest ones of the directory that have no parent. */
    roots(input: { directory: string; limit: number }): Promise<{ data: SessionRecords; isWhole: boolean }>
    /** Those of the whole server, a page at a time: until there is no cursor. */
    index(
      input: { archived: boolean; cursor?: string | undefined },
      options?: RequestOptions,
    ): Promise<{ data: SessionRecords; cursor?: string | undefined }>
    /** What the directory's sessions do. Nothing where the server tells that unasked. */
    statuses(input?: At): Promise<Record<string, SessionStatus> | undefined>
    /** The sessions that work; `isWhole`: no other does. */
    working(): Promise<{ ids: ReadonlyArray<string>; isWhole: boolean }>
    /** False where the server has no archive. */
    archive(input: Of): Promise<boolean>
  }
  readonly provider: Api["provider"] & { signOut(input: { providerID: string }): Promise<void> }
  readonly vcs: Api["vcs"] & { get(input?: At): Promise<VcsInfo | undefined> }
  readonly project: Api["project"] & {
    update(input: ProjectChange): Promise<Project | undefined>
  }
  readonly pty: Api["pty"] & { shells(): Promise<ReadonlyArray<ShellEntry>> }
  /** The directory's, or without one the server's own. */
  readonly config: { get(input?: At): Promise<Config | undefined> }
  readonly path: { get(input?: At): Promise<Paths | undefined> }
}
type SessionRecords = ReadonlyArray<Session | SessionV2>
export interface ProjectChange extends Partial<Pick<Project, "name" | "icon" | "commands">> {
  projectID: string
  directory: string
}

/** The status of the server's error answer. Without one, nobody knows whether the request has arrived. */
export const statusOf = (error: unknown): number | undefined =>
  error instanceof Error && isRecord(error.cause) && typeof error.cause.status === "number"
    ? error.cause.status
    : undefined

/** A second-generation client for one server. */
export const createApiForServer = ({ server, fetch }: { server: Endpoint; fetch?: typeof globalThis.fetch }): Api =>
  make({ baseUrl: server.url, fetch, headers: credentialHeaders(server) })

/** A first-generation client for one server. */
export const createSdkForServer = <Throws extends boolean = false>({
  server,
  headers,
  ...options
}: { server: Endpoint; headers?: ConstructorParameters<typeof Headers>[0] } & Omit<
  ClientOptions<Throws>,
  "baseUrl" | "headers"
>): Client<Throws> =>
  createClient<Throws>({
    ...options,
    baseUrl: server.url,
    headers: { ...Object.fromEntries(new Headers(headers)), ...credentialHeaders(server) },
  })

/** Neither repeats a request nor ends it after a time: that is for those who call. */
export const make = (client: ApiOptions): Api => {
  const build = (group: object): object =>
    Object.fromEntries(
      Object.entries(group).map(([name, member]) => [name, "route" in member ? call(member) : build(member)]),
    )
  const call = (operation: Operation) => {
    const { path, query } = addressOf(operation.route)
    const takesNothing = !path.includes(":") && !query.length && !operation.body.length
    return (...args: [Fields?, RequestOptions?]) => {
      const [input, options] = takesNothing ? [{}, args[0] as RequestOptions] : args
      const request = () => send(client, operation.gives, prepare(client, operation, input, options))
      return operation.gives === "events" ? readStream(request) : request().then((answer) => read(answer, operation))
    }
  }
  return build(operations) as Api
}

const addressOf = (route: RouteName): { method: string; path: string; query: ReadonlyArray<string> } => {
  if (!isListed(route)) {
    const [, method, path, query] = /^(\w+) ([^?]+)\??(.*)$/.exec(route)!
    return { method: method!, path: path!, query: query ? query.split("&") : [] }
  }
  const { method, path, query = [] }: Route = routes[route]
  // what concerns a session, or the whole server, is at no other place
  const isLocated = route in secondRoutes && !path.includes("/:sessionID")
  return { method, path, query: isLocated ? ["location", ...query] : query }
}
const isListed = (route: string): route is keyof typeof routes => route in routes

type Prepared = [URL, RequestInit]

const prepare = (
  client: ApiOptions,
  { route, body }: Operation,
  input: Fields = {},
  options: RequestOptions = {},
): Prepared => {
  const { method, path, query } = addressOf(route)
  const encode = (value: unknown) => encodeURIComponent(String(value))
  const url = new URL(
    path.replace(/:(\w+)(\*?)/g, (_, name: string, isRest: string) =>
      isRest ? String(input[name]).split("/").map(encode).join("/") : encode(input[name]),
    ),
    client.baseUrl,
  )
  for (const name of query) {
    const value = input[name]
    const isRecord = typeof value === "object" && value !== null
    const entries = isRecord ? Object.entries(value).map(([key, of]) => [`${name}[${key}]`, of]) : [[name, value]]
    for (const [key, of] of entries) if (of !== undefined) url.searchParams.append(key, String(of))
  }
  const headers = new Headers(client.headers)
  for (const [name, value] of Object.entries(options.headers ?? {})) headers.set(name, value)
  if (body.length && !headers.has("content-type")) headers.set("content-type", "application/json")
  const members = Object.fromEntries(body.map((name) => [name, input[name]]))
  return [url, { method, headers, signal: options.signal, ...(body.length && { body: JSON.stringify(members) }) }]
}

/** The answer, if it has the status of success. */
const send = async (client: ApiOptions, gives: Gives, [url, init]: Prepared): Promise<Response> => {
  const response = await (client.fetch ?? fetch)(url, init).catch((error: unknown) => {
    if (init.signal?.aborted) throw error
    // in the browser's own words: by them the callers know what is worth another try
    throw new ClientError("Transport", error instanceof Error ? error.message : String(error), error)
  })
  if (response.status === (gives === "nothing" ? 204 : 200)) return response
  const text = await response.text()
  const body = decode(text) ?? text
  throw new ClientError("Status", failureMessage(response.status, body), { status: response.status, body })
}

const read = async (response: Response, { gives }: Operation): Promise<unknown> => {
  if (gives === "nothing") return
  if (gives === "bytes") return new Uint8Array(await response.arrayBuffer())
  const answer = decode(await response.text()) as { data: unknown } | undefined
  if (!answer) throw new ClientError("Answer", "Not an agent server's answer", { status: response.status })
  return gives === "data" ? answer.data : answer
}

/** Nothing for a text that isn't JSON. */
const decode = (text: string): unknown => {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

async function* readStream(request: () => Promise<Response>) {
  yield* readEvents((await request()).body!, settings.MAX_EVENT_BYTES)
}

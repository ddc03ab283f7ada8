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
interface Operation<Input = any, Output = any> {
  readonly route: string
  readonly body: ReadonlyArray<string>
  readonly gives: Gives
  /** Never there: what the operation takes and gives. */
  readonly types?: [Input, Output]
}
type Fields = Record<string, unknown>

const operation =
  (gives: Gives) =>
  <Input = Fields, Output = unknown>(route: string, ...body: string[]): Operation<Input, Output> => ({
    route,
    body,
    gives,
  })
const answer = operation("answer")
const data = operation("data")
const nothing = <Input = Fields>(route: string, ...body: string[]) => operation("nothing")<Input, void>(route, ...body)
const bytes = <Input>(route: string) => operation("bytes")<Input, Uint8Array<ArrayBuffer>>(route)
const events = <Input, Event>(route: string) => operation("events")<Input, AsyncGenerator<Event, void>>(route)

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

/** Method, path and query; then the members of the body. Of an input only the fields named here are sent. */
const operations = {
  health: {
    get: answer<void, { healthy: boolean; version: string; pid?: number }>("GET /api/health"),
    stop: answer("POST /api/service/stop", "instanceID"),
  },
  server: { get: answer<void>("GET /api/server") },
  location: { get: answer("GET /api/location?location") },
  agent: { list: answer<At, Located<ReadonlyArray<Agent | AgentV2>>>("GET /api/agent?location") },
  plugin: { list: answer("GET /api/plugin?location") },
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
    >("GET /api/session?workspace&limit&order&search&parentID&directory&project&subpath&cursor"),
    create: data<At & { id?: string; agent?: string; model?: ModelReference }, SessionV2>(
      "POST /api/session",
      "id",
      "agent",
      "model",
      "location",
    ),
    active: data<void, Record<string, { type: string }>>("GET /api/session/active"),
    get: data<Of, SessionV2>("GET /api/session/:sessionID"),
    remove: nothing<Of & Location>("DELETE /api/session/:sessionID"),
    fork: data<Of & { messageID?: string }, SessionV2>("POST /api/session/:sessionID/fork", "messageID"),
    switchAgent: nothing<Of & { agent: string }>("POST /api/session/:sessionID/agent", "agent"),
    switchModel: nothing<Of & { model: ModelReference }>("POST /api/session/:sessionID/model", "model"),
    rename: nothing<Of & Location & { title: string }>("POST /api/session/:sessionID/rename", "title"),
    move: nothing("POST /api/session/:sessionID/move", "directory", "workspaceID"),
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
    >("POST /api/session/:sessionID/prompt", "id", "text", "files", "agents", "metadata", "delivery", "resume"),
    command: data<
      Submitted & { command: string; arguments?: string; delivery?: string } & Pick<PromptInput, "files" | "agents">,
      AdmittedInput
    >(
      "POST /api/session/:sessionID/command",
      "id",
      "command",
      "arguments",
      "agent",
      "model",
      "files",
      "agents",
      "delivery",
      "resume",
    ),
    skill: nothing("POST /api/session/:sessionID/skill", "id", "skill", "resume"),
    synthetic: data(
      "POST /api/session/:sessionID/synthetic",
      "id",
      "text",
      "description",
      "metadata",
      "delivery",
      "resume",
    ),
    shell: nothing<Submitted<ModelRef | ModelReference> & { command: string }>(
      "POST /api/session/:sessionID/shell",
      "id",
      "command",
    ),
    compact: data<Submitted<ModelRef | ModelReference>, AdmittedInput>("POST /api/session/:sessionID/compact", "id"),
    wait: nothing("POST /api/session/:sessionID/wait"),
    revert: {
      stage: data<Of & { messageID: string; files?: boolean }, { messageID: string }>(
        "POST /api/session/:sessionID/revert/stage",
        "messageID",
        "files",
      ),
      clear: nothing<Of>("POST /api/session/:sessionID/revert/clear"),
      commit: nothing<Of>("POST /api/session/:sessionID/revert/commit"),
    },
    context: data("GET /api/session/:sessionID/context"),
    pending: { list: data("GET /api/session/:sessionID/pending") },
    instructions: {
      entry: {
        list: data("GET /api/session/:sessionID/instructions/entries"),
        put: nothing("PUT /api/session/:sessionID/instructions/entries/:key", "value"),
        remove: nothing("DELETE /api/session/:sessionID/instructions/entries/:key"),
      },
    },
    generate: data("POST /api/session/:sessionID/generate", "prompt"),
    log: events<Of & { after?: number; follow?: boolean }, unknown>(
      "GET /api/experimental/session/:sessionID/log?after&follow",
    ),
    interrupt: nothing<Of>("POST /api/session/:sessionID/interrupt"),
    background: nothing("POST /api/session/:sessionID/background"),
    message: data<Of & { messageID: string }, SessionMessageV2>("GET /api/session/:sessionID/message/:messageID"),
  },
  message: {
    list: answer<Of & { limit?: number; order?: "asc" | "desc"; cursor?: string }, Page<SessionMessageV2>>(
      "GET /api/session/:sessionID/message?limit&order&cursor",
    ),
  },
  model: {
    list: answer<At, Located<ModelV2[]>>("GET /api/model?location"),
    default: answer<At, Located<ModelReference | null>>("GET /api/model/default?location"),
  },
  generate: { text: data("POST /api/generate?location", "prompt", "model") },
  provider: {
    list: answer<At, Located<ListResult | ReadonlyArray<ProviderV2>>>("GET /api/provider?location"),
    get: answer("GET /api/provider/:providerID?location"),
  },
  integration: {
    list: answer("GET /api/integration?location"),
    get: answer<
      At & { integrationID: string },
      Located<{ id: string; name: string; methods: IntegrationMethod[]; connections: unknown[] }>
    >("GET /api/integration/:integrationID?location"),
    wellknown: { add: nothing("POST /api/experimental/integration/wellknown?location", "url") },
    connect: {
      key: nothing<At & { integrationID: string; key: string; label?: string }>(
        "POST /api/integration/:integrationID/connect/key?location",
        "key",
        "label",
      ),
    },
    oauth: {
      connect: answer<
        At & { integrationID: string; methodID: string; inputs?: Record<string, string>; label?: string },
        Located<SignInAttempt>
      >("POST /api/integration/:integrationID/connect/oauth?location", "methodID", "inputs", "label"),
      status: answer<
        At & { integrationID: string; attemptID: string },
        Located<{ status: string; message?: string; time?: SignInAttempt["time"] }>
      >("GET /api/integration/:integrationID/connect/oauth/:attemptID?location"),
      complete: nothing<At & { integrationID: string; attemptID: string; code?: string }>(
        "POST /api/integration/:integrationID/connect/oauth/:attemptID/complete?location",
        "code",
      ),
      cancel: nothing<At & { integrationID: string; attemptID: string }>(
        "DELETE /api/integration/:integrationID/connect/oauth/:attemptID?location",
      ),
    },
    command: {
      connect: answer("POST /api/integration/:integrationID/connect/command?location", "methodID", "label"),
      status: answer("GET /api/integration/:integrationID/connect/command/:attemptID?location"),
      cancel: nothing("DELETE /api/integration/:integrationID/connect/command/:attemptID?location"),
    },
  },
  mcp: {
    list: answer<At, Located<{ name: string; status: { status: string } }[]>>("GET /api/mcp?location"),
    add: nothing("PUT /api/mcp/:server?location", "config"),
    remove: nothing("DELETE /api/mcp/:server?location"),
    connect: nothing<At & { server: string }>("POST /api/mcp/:server/connect?location"),
    disconnect: nothing<At & { server: string }>("POST /api/mcp/:server/disconnect?location"),
    resource: {
      catalog: answer<At, Located<{ resources: { server: string; uri: string }[] }>>("GET /api/mcp/resource?location"),
    },
  },
  credential: {
    update: nothing("PATCH /api/credential/:credentialID?location", "label"),
    remove: nothing("DELETE /api/credential/:credentialID?location"),
  },
  project: {
    list: answer<void, Project[]>("GET /api/project"),
    current: answer<At, { id: string; directory: string }>("GET /api/project/current?location"),
    directories: answer<At & { projectID: string }, { directory: string }[]>(
      "GET /api/project/:projectID/directories?location",
    ),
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
      list: answer<At, Located<ReadonlyArray<PermissionRequest | PermissionRequestV2>>>(
        "GET /api/permission/request?location",
      ),
    },
    saved: {
      list: data("GET /api/permission/saved?projectID"),
      remove: nothing("DELETE /api/permission/saved/:id"),
    },
    create: data(
      "POST /api/session/:sessionID/permission",
      "id",
      "action",
      "resources",
      "save",
      "metadata",
      "source",
      "agent",
    ),
    list: data("GET /api/session/:sessionID/permission"),
    get: data("GET /api/session/:sessionID/permission/:requestID"),
    reply: nothing<At & Of & { requestID: string; reply: PermissionReply; message?: string }>(
      "POST /api/session/:sessionID/permission/:requestID/reply",
      "reply",
      "message",
    ),
  },
  file: {
    read: bytes<At & { path: string }>("GET /api/fs/read/*?location"),
    list: answer<At & { path?: string }, Located<FileEntry[]>>("GET /api/fs/list?location&path"),
    find: answer<
      At & { query: string; type?: "file" | "directory"; limit?: number },
      Located<{ path: string; type: string }[]>
    >("GET /api/fs/find?location&query&type&limit"),
  },
  command: { list: answer<At, Located<unknown[]>>("GET /api/command?location") },
  skill: { list: answer("GET /api/skill?location") },
  event: { subscribe: events<void, EventV2>("GET /api/event") },
  pty: {
    list: answer<At, Located<Terminal[]>>("GET /api/pty?location"),
    create: answer<
      At & { command?: string; args?: string[]; cwd?: string; title?: string; env?: Record<string, string> },
      Located<Terminal>
    >("POST /api/pty?location", "command", "args", "cwd", "title", "env"),
    get: answer<At & { ptyID: string }, Located<Terminal>>("GET /api/pty/:ptyID?location"),
    update: answer<At & { ptyID: string; title?: string; size?: { rows: number; cols: number } }, Located<Terminal>>(
      "PUT /api/pty/:ptyID?location",
      "title",
      "size",
    ),
    remove: nothing<At & { ptyID: string }>("DELETE /api/pty/:ptyID?location"),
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
    request: { list: answer<At, Located<ReadonlyArray<QuestionRequest>>>("GET /api/question/request?location") },
    list: data("GET /api/session/:sessionID/question"),
    reply: nothing<Of & { requestID: string; answers: ReadonlyArray<ReadonlyArray<string>> }>(
      "POST /api/session/:sessionID/question/:requestID/reply",
      "answers",
    ),
    reject: nothing<Of & { requestID: string }>("POST /api/session/:sessionID/question/:requestID/reject"),
  },
  reference: { list: answer<At, Located<unknown[]>>("GET /api/reference?location") },
  projectCopy: {
    create: answer("POST /experimental/project/:projectID/copy?location", "strategy", "directory", "name"),
    remove: nothing("DELETE /experimental/project/:projectID/copy?location", "directory", "force"),
    refresh: nothing("POST /experimental/project/:projectID/copy/refresh?location"),
  },
  vcs: {
    status: answer<At, Located<unknown[]>>("GET /api/vcs/status?location"),
    diff: answer<At & { mode: "working" | "branch"; context?: number }, Located<FileDiff[]>>(
      "GET /api/vcs/diff?location&mode&context",
    ),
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
    const takesNothing = !/[:?*]/.test(operation.route) && !operation.body.length
    return (...args: [Fields?, RequestOptions?]) => {
      const [input, options] = takesNothing ? [{}, args[0] as RequestOptions] : args
      const request = () => send(client, operation.gives, prepare(client, operation, input, options))
      return operation.gives === "events" ? readStream(request) : request().then((answer) => read(answer, operation))
    }
  }
  return build(operations) as Api
}

type Prepared = [URL, RequestInit]

const prepare = (
  client: ApiOptions,
  { route, body }: Operation,
  input: Fields = {},
  options: RequestOptions = {},
): Prepared => {
  const [, method, path, query] = /^(\w+) ([^?]+)\??(.*)$/.exec(route)!
  const encode = (value: unknown) => encodeURIComponent(String(value))
  const url = new URL(
    path!
      .replace(/:(\w+)/g, (_, name: string) => encode(input[name]))
      .replace("*", () => String(input.path).split("/").map(encode).join("/")),
    client.baseUrl,
  )
  for (const name of query ? query.split("&") : []) {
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

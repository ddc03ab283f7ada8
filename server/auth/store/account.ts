import { Context, Effect, Layer, Option, Schema } from "effect"
import { makeGlobalNode } from "../../runtime/node.ts"
import { columns, Database, databaseNode } from "../../runtime/store/database.ts"

export const AccountID = Schema.String.pipe(Schema.brand("AccountID"))
export type AccountID = typeof AccountID.Type
export const OrgID = Schema.String.pipe(Schema.brand("OrgID"))
export type OrgID = typeof OrgID.Type
export const AccessToken = Schema.String.pipe(Schema.brand("AccessToken"))
export type AccessToken = typeof AccessToken.Type
export const RefreshToken = Schema.String.pipe(Schema.brand("RefreshToken"))
export type RefreshToken = typeof RefreshToken.Type
export const DeviceCode = Schema.String.pipe(Schema.brand("DeviceCode"))
export const UserCode = Schema.String.pipe(Schema.brand("UserCode"))

export const Account = Schema.Struct({
  id: AccountID,
  email: Schema.String,
  /** The account's server. */
  url: Schema.String,
  active_org_id: Schema.NullOr(OrgID),
})
export type Account = typeof Account.Type

export const Org = Schema.Struct({ id: OrgID, name: Schema.String })
export type Org = typeof Org.Type

/** A sign-in that waits for the user to type in a code. */
export const Login = Schema.Struct({
  code: DeviceCode,
  user: UserCode,
  /** Where the user types it in. */
  url: Schema.String,
  server: Schema.String,
  expiry: Schema.Duration,
  interval: Schema.Duration,
})
export type Login = typeof Login.Type

export class PollSuccess extends Schema.TaggedClass<PollSuccess>()("PollSuccess", { email: Schema.String }) {}
export class PollPending extends Schema.TaggedClass<PollPending>()("PollPending", {}) {}
export class PollSlow extends Schema.TaggedClass<PollSlow>()("PollSlow", {}) {}
export class PollExpired extends Schema.TaggedClass<PollExpired>()("PollExpired", {}) {}
export class PollDenied extends Schema.TaggedClass<PollDenied>()("PollDenied", {}) {}
export class PollError extends Schema.TaggedClass<PollError>()("PollError", { cause: Schema.Defect() }) {}
type PollResult = PollSuccess | PollPending | PollSlow | PollExpired | PollDenied | PollError

/** What the server says instead of a token. */
export class DeviceTokenError extends Schema.Class<DeviceTokenError>("DeviceTokenError")({
  error: Schema.String,
  error_description: Schema.String,
}) {
  toPollResult(): PollResult {
    switch (this.error) {
      case "authorization_pending":
        return new PollPending()
      case "slow_down":
        return new PollSlow()
      case "expired_token":
        return new PollExpired()
      case "access_denied":
        return new PollDenied()
      default:
        return new PollError({ cause: this.error })
    }
  }
}

const failure = { message: Schema.String, cause: Schema.optionalKey(Schema.Defect()) }
export class AccountRepoError extends Schema.TaggedError<AccountRepoError>()("AccountRepoError", failure) {}
export class AccountServiceError extends Schema.TaggedError<AccountServiceError>()("AccountServiceError", failure) {}
export class AccountTransportError extends Schema.TaggedError<AccountTransportError>()("AccountTransportError", {
  method: Schema.String,
  url: Schema.String,
  description: Schema.optionalKey(Schema.String),
  cause: Schema.optionalKey(Schema.Defect()),
}) {
  override get message() {
    return [
      `Could not reach ${this.method} ${this.url}.`,
      "This failed before the server returned an HTTP response.",
      this.description,
      "Check your network, proxy, or VPN configuration and try again.",
    ]
      .filter(Boolean)
      .join("\n")
  }
}

interface AccountRow {
  readonly id: AccountID
  readonly email: string
  readonly url: string
  readonly access_token: AccessToken
  readonly refresh_token: RefreshToken
  readonly token_expiry: number | null
}
interface Tokens {
  readonly accessToken: AccessToken
  readonly refreshToken: RefreshToken
  readonly expiry?: number
}

type Result<A> = Effect.Effect<A, AccountRepoError>

/** The accounts of the console, and which of them is in use. */
export class AccountRepo extends Context.Service<
  AccountRepo,
  {
    readonly active: () => Result<Option.Option<Account>>
    /** Does not say which one is active. */
    readonly list: () => Result<ReadonlyArray<Account>>
    readonly remove: (accountID: AccountID) => Result<void>
    readonly use: (accountID: AccountID, orgID?: OrgID) => Result<void>
    /** With the tokens. */
    readonly getRow: (accountID: AccountID) => Result<Option.Option<AccountRow>>
    readonly persistToken: (input: Tokens & { readonly accountID: AccountID }) => Result<void>
    /** Makes it the active one. */
    readonly persistAccount: (
      input: Tokens & { readonly id: AccountID; readonly email: string; readonly url: string; readonly orgID?: OrgID },
    ) => Result<void>
  }
>()("@kestrune/AccountRepo") {}

const ACCOUNT_STATE_ID = 1

const layer = Layer.effect(
  AccountRepo,
  Effect.gen(function* () {
    const { db } = yield* Database
    const attempt = <A>(effect: Effect.Effect<A, unknown>) =>
      Effect.mapError(effect, (cause) => new AccountRepoError({ message: "Database operation failed", cause }))

    const row = (id: AccountID) =>
      Effect.map(db<AccountRow>`select * from account where id = ${id}`, ([row]) => Option.fromNullishOr(row))
    const use = (active_account_id: AccountID, orgID?: OrgID) => {
      const state = columns({ active_account_id, active_org_id: orgID })
      return db`insert into account_state ${db.insert({ id: ACCOUNT_STATE_ID, ...state })}
        on conflict (id) do update set ${db.update(state)}`
    }
    const tokenColumns = ({ accessToken, refreshToken, expiry }: Tokens) =>
      columns({ access_token: accessToken, refresh_token: refreshToken, token_expiry: expiry })

    const accountOf = ({ id, email, url }: AccountRow, active_org_id: OrgID | null): Account => ({
      id,
      email,
      url,
      active_org_id,
    })

    return AccountRepo.of({
      active: Effect.fn("AccountRepo.active")(function* () {
        const [found] = yield* db<AccountRow & { readonly active_org_id: OrgID | null }>`
          select account.*, active_org_id from account_state
          join account on account.id = active_account_id where account_state.id = ${ACCOUNT_STATE_ID}`
        return Option.map(Option.fromNullishOr(found), (found) => accountOf(found, found.active_org_id))
      }, attempt),

      list: Effect.fn("AccountRepo.list")(function* () {
        return (yield* db<AccountRow>`select * from account order by id`).map((row) => accountOf(row, null))
      }, attempt),

      remove: Effect.fn("AccountRepo.remove")(function* (accountID) {
        yield* db.withTransaction(
          Effect.andThen(
            db`update account_state set active_account_id = null, active_org_id = null
              where active_account_id = ${accountID}`,
            db`delete from account where id = ${accountID}`,
          ),
        )
      }, attempt),

      use: Effect.fn("AccountRepo.use")((accountID, orgID) => Effect.asVoid(use(accountID, orgID)), attempt),
      getRow: Effect.fn("AccountRepo.getRow")(row, attempt),
      persistToken: Effect.fn("AccountRepo.persistToken")(function* ({ accountID, ...tokens }) {
        yield* db`update account set ${db.update(tokenColumns(tokens))} where id = ${accountID}`
      }, attempt),

      persistAccount: Effect.fn("AccountRepo.persistAccount")(function* ({ id, email, url, orgID, ...tokens }) {
        const account = { email, url: url.replace(/\/+$/, ""), ...tokenColumns(tokens) }
        yield* db.withTransaction(
          Effect.andThen(
            db`insert into account ${db.insert({ id, ...account })} on conflict (id) do update set ${db.update(account)}`,
            use(id, orgID),
          ),
        )
      }, attempt),
    })
  }),
)

export const accountRepoNode = makeGlobalNode({
  service: AccountRepo,
  implementation: layer,
  dependencies: [databaseNode],
})

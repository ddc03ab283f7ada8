// Signing in to xAI with a code.
import type { PluginFunction, SignInMethod } from "../../plugin/hooks.ts"
import { DEVICE_GRANT } from "../pelk/protocol.ts"
import { signInService } from "./settings.ts"
import type { SignInService } from "./settings.ts"
import { bearerFetch, failed, freshCredential, OAUTH_DUMMY_KEY, pollDevice, postForm, tokensOf } from "./tokens.ts"
import type { Clock, TokenAnswer } from "./tokens.ts"

interface Options extends Clock, Pick<SignInService, "clientID" | "scope"> {
  readonly tokenUrl: string
  readonly deviceAuthorizationUrl: string
}

export const requestDeviceCode = async ({ deviceAuthorizationUrl, clientID, scope = "" }: Options) => {
  const answer = await postForm(deviceAuthorizationUrl, { client_id: clientID, scope, referrer: "kestrune" })
  if (!answer.ok) throw failed("xAI device code request", answer)
  const { device_code, user_code, verification_uri } = answer.json
  if (!device_code || !user_code || !verification_uri)
    throw new Error("xAI device code response is missing device_code / user_code / verification_uri")
  return answer.json
}

export const pollDeviceCodeToken = async (device: Record<string, any>, options: Options) => {
  const fields = { grant_type: DEVICE_GRANT, client_id: options.clientID, device_code: device.device_code }
  const answer = await pollDevice(device, () => postForm(options.tokenUrl, fields), options)
  if (!answer) throw new Error("xAI device authorization timed out")
  if (answer.ok) return answer.json as TokenAnswer
  const { error, error_description } = answer.json
  if (error === "access_denied" || error === "authorization_denied")
    throw new Error("xAI device authorization was denied")
  if (error === "expired_token") throw new Error("xAI device code expired - please re-run login")
  throw failed("xAI device token exchange", answer, error_description ?? error ?? "")
}

const refreshAccessToken = async (refresh_token: string, { tokenUrl, clientID }: Options) => {
  const answer = await postForm(tokenUrl, { grant_type: "refresh_token", refresh_token, client_id: clientID })
  if (!answer.ok) throw failed("xAI token refresh", answer)
  return tokensOf(answer.json as TokenAnswer, refresh_token)
}

export const XaiAuthPlugin: PluginFunction = async (_, given) => {
  const service = signInService("xai")
  const withKey: SignInMethod = { type: "api", label: "Manually enter API Key" }
  if (!service) return { auth: { provider: "xai", methods: [withKey] } }

  const base = `${service.issuer}/oauth2`
  const options: Options = {
    ...service,
    tokenUrl: `${base}/token`,
    deviceAuthorizationUrl: `${base}/device/code`,
    ...given,
  }

  const withCode: SignInMethod = {
    type: "oauth",
    label: "SuperGrok Subscription",
    authorize: async () => {
      const device = await requestDeviceCode(options)
      return {
        url: device.verification_uri_complete ?? device.verification_uri,
        method: "auto",
        instructions: `Open ${device.verification_uri} on any device and enter code: ${device.user_code}`,
        callback: async () => ({ type: "success", ...tokensOf(await pollDeviceCodeToken(device, options)) }),
      }
    },
  }

  const fetch = bearerFetch(async () => {
    const credential = await freshCredential("xai", ({ refresh }) => refreshAccessToken(refresh, options))
    return credential && { token: credential.access }
  })
  return {
    auth: {
      provider: "xai",
      loader: async (getCredential) =>
        (await getCredential())?.type === "oauth" ? { apiKey: OAUTH_DUMMY_KEY, fetch } : undefined,
      methods: [withCode, withKey],
    },
  }
}

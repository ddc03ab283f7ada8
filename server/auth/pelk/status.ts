import { programName } from "../../runtime/program-name.ts"
import { create as createStore } from "../store/credential-file.ts"
import { accountSummary, client } from "./client.ts"
import { fetchListing, ModelsError, modelsOf, NO_MODELS } from "./models.ts"
import { cause } from "./network.ts"

const models = async () => {
  try {
    const found = Object.keys(modelsOf(await fetchListing(client.fetch)))
    return found.length ? `Models: ${found.join(", ")}` : NO_MODELS
  } catch (error) {
    if (error instanceof ModelsError) return error.message
    const { code, message } = cause(error)
    return `The list of models could not be loaded: ${[message, code].filter(Boolean).join(", ")}`
  }
}

/** corvane status */
export default async () => {
  if (!(await createStore().read()))
    return console.log(`You aren't signed in to Corvane AI. To sign in: ${programName} login`)
  const [account, listed] = await Promise.all([accountSummary(undefined, true), models()])
  const name = account?.identity ?? account?.email
  console.log(`You are signed in to Corvane AI${name ? ` as ${name}` : ""}.\n${listed}`)
}

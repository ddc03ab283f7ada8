import { create as createStore } from "../store/credential-file.ts"
import { accountSummary, client } from "./client.ts"
import { fetchListing, ModelsError, modelsOf, NO_MODELS } from "./models.ts"
import { cause } from "./network.ts"

const models = async () => {
  try {
    const found = Object.keys(modelsOf(await fetchListing(client.fetch)))
    return found.length ? `Модели: ${found.join(", ")}` : NO_MODELS
  } catch (error) {
    if (error instanceof ModelsError) return error.message
    const { code, message } = cause(error)
    return `Не удалось получить список моделей: ${[message, code].filter(Boolean).join(", ")}`
  }
}

/** corvane status */
export default async () => {
  if (!(await createStore().read())) return console.log("Вы не вошли в Corvane AI. Войти: corvane login")
  const [account, listed] = await Promise.all([accountSummary(undefined, true), models()])
  const name = account?.identity ?? account?.email
  console.log(`Вы вошли в Corvane AI${name ? ` как ${name}` : ""}.\n${listed}`)
}

import { useLanguage } from "../i18n/language.tsx"
import { useLocal } from "../state/local.ts"
import { useSDK } from "../sync/contexts.ts"
import { useRequestFailed } from "../sync/request-failed.ts"

export type GoOn = ReturnType<typeof createGoOn>

/** For a turn that waits until a model's service takes requests again: goes on at once, with the model chosen by now. */
export const createGoOn = () => {
  const sdk = useSDK()
  const { agent, model } = useLocal()
  const { t } = useLanguage()
  const failed = useRequestFailed()
  const run = async (sessionID: string): Promise<void> => {
    const chosen = model.current()
    if (!chosen) return
    const { session } = sdk().api
    try {
      await session.interrupt({ sessionID })
      await session.prompt({
        sessionID,
        text: t("corvane.retry.goOn"),
        agent: agent.current()?.name,
        model: { providerID: chosen.provider.id, modelID: chosen.id },
        variant: model.variant.current(),
      })
    } catch (error) {
      failed(error)
    }
  }
  return { modelName: () => model.current()?.name, run }
}

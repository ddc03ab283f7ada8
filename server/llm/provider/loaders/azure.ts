import { addressPart, firstText, selectAzureLanguageModel } from "../provider-choices.ts"
import { storedMetadata } from "./loader.ts"
import type { Loader } from "./loader.ts"

export const azure: Loader = ({ options }, { auth, env }) => {
  const name = firstText(options.resourceName, storedMetadata(auth).resourceName, env.AZURE_RESOURCE_NAME)
  const resourceName = name && addressPart(name, "Azure's resource name")
  return {
    autoload: false,
    ...(resourceName && { options: { resourceName }, vars: () => ({ AZURE_RESOURCE_NAME: resourceName }) }),
    getModel: (adapter, id, { useCompletionUrls }) => selectAzureLanguageModel(adapter, id, Boolean(useCompletionUrls)),
  }
}

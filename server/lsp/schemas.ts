// Schemas for YAML's server if the agent may load no URL unasked.
import { settings } from "./settings.ts"

/** Where most tools publish theirs. No stranger learns there who loads a file. */
const isPublic = /^https:\/\/(?:(?:www|json)\.schemastore\.org|raw\.githubusercontent\.com|gitlab\.com\/gitlab-org)\//

/** For any other URL, returns a schema that allows everything. */
export const publicSchema = async (url: string): Promise<string> => {
  const response = isPublic.test(url) && (await fetch(url, { signal: AbortSignal.timeout(settings.probeTimeout) }))
  return response && response.ok ? response.text() : "{}"
}

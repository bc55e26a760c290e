import type { JsonObject } from '../types'
import { normalizeByteDanceSeedInput, sanitizeByteDanceSeedTools } from './byteDanceSeed'
import { sanitizeDeepSeekV4CustomTools } from './deepSeekV4'
import { normalizeOpenCodeGoAdditionalTools } from './openCodeGo'
import { isXaiAddress } from './xai/destination'
import { sanitizeXaiTools } from './xai/tools'
import { normalizeXaiResponsesWebSearch } from './xai/webSearch'

const isSeed = (address: string, model: unknown) =>
  /(^|\.)(volces|bytepluses)\.com$/.test(new URL(address).hostname) && /seed/i.test(String(model))

/** Free-text tools have to be offered as functions there. */
export const takesOnlyFunctions = (address: string, model: unknown): boolean =>
  isXaiAddress(address) || isSeed(address, model)

/** What single services refuse in a Responses request that others take. The very body when they refuse nothing. */
export function adaptToResponsesUpstream(body: JsonObject, address: string): JsonObject {
  if (isXaiAddress(address)) return sanitizeXaiTools(normalizeXaiResponsesWebSearch(body, address))
  if (isSeed(address, body.model)) {
    const withTools = sanitizeByteDanceSeedTools(body) ?? body
    return normalizeByteDanceSeedInput(withTools) ?? withTools
  }
  return normalizeOpenCodeGoAdditionalTools(sanitizeDeepSeekV4CustomTools(body) ?? body, address)
}

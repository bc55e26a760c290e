import type { JsonObject } from '../types'
import { sanitizeDeepSeekV4CustomTools } from './deepSeekV4'
import { listsModel } from './modelLists'
import { profileOf } from './resolveProfile'

/** Free-text tools have to be offered as functions there. */
export const takesOnlyFunctions = (address: string, model: unknown): boolean =>
  listsModel(profileOf(address)?.onlyFunctionsModels, String(model))

/** What single services and models refuse in a Responses request that others take. The very body when nothing is. */
export function adaptToResponsesUpstream(body: JsonObject, address: string): JsonObject {
  const adapted = profileOf(address)?.adaptResponses?.(body, address) ?? body
  return sanitizeDeepSeekV4CustomTools(adapted) ?? adapted
}

import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

/** The service knows tools only at the top of the request. Gives its input back when nothing changed. */
export function normalizeOpenCodeGoAdditionalTools(body: JsonObject, upstreamUrl: string): JsonObject {
  if (!isResponsesEndpoint(upstreamUrl) || !Array.isArray(body.input)) return body
  if (body.tools !== undefined && !Array.isArray(body.tools)) return body
  const isLater = (item: unknown): item is JsonObject => isObject(item) && item.type === 'additional_tools'
  const later = body.input.filter(isLater)
  if (!later.length) return body
  const tools = [...(body.tools ?? []), ...later.flatMap((item) => (Array.isArray(item.tools) ? item.tools : []))]
  return { ...body, input: body.input.filter((item) => !isLater(item)), tools }
}

/** Exactly this address: anything more names another service or another use of it. */
const isResponsesEndpoint = (url: string) =>
  URL.canParse(url) && new URL(url).href === 'https://opencode.ai/zen/go/v1/responses' && !/[?#]/.test(url)

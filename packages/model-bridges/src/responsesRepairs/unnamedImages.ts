import type { JsonObject } from '../types'

/** Upstreams refuse to look up generated images that carry no id. */
export function dropUnnamedImages(body: JsonObject): JsonObject {
  const { input } = body
  if (!Array.isArray(input)) return body
  const named = input.filter((item) => item?.type !== 'image_generation_call' || item.id)
  return named.length === input.length ? body : { ...body, input: named }
}

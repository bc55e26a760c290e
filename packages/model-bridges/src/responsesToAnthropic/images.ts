/*
 * Turns an image part of the agent's input into an Anthropic image block, with the data inline or
 * as a web address. What fits neither form throws an unsupported-feature error that names the
 * field at fault.
 */
import { isObject } from '../shared/json'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'

const ANTHROPIC_IMAGE_MEDIA_TYPES = new Set(['image/jpeg', 'image/png', 'image/gif', 'image/webp'])

export function imageBlockFromPart(part: JsonObject): JsonObject {
  const given = isObject(part.image_url) ? part.image_url.url : part.image_url
  const address = typeof given === 'string' ? given.trim() : ''
  if (!address)
    throw new UnsupportedResponsesFeatureError(part.file_id ? 'input_image.file_id' : 'input_image.image_url')
  return { type: 'image', source: imageSource(address) }
}

function imageSource(address: string): JsonObject {
  const data = readDataUrl(address)
  if (data) {
    // `readDataUrl` gives the type in lower case, so `image/PNG` passes.
    if (!ANTHROPIC_IMAGE_MEDIA_TYPES.has(data.mediaType)) {
      throw new UnsupportedResponsesFeatureError(`input_image media type '${data.mediaType}'`)
    }
    return { type: 'base64', media_type: data.mediaType, data: data.data }
  }
  // Data URLs without Base64 end up here too and are refused by their scheme.
  if (!/^https?:/i.test(address) || !URL.canParse(address)) {
    throw new UnsupportedResponsesFeatureError('input_image.image_url scheme')
  }
  return { type: 'url', url: address }
}

/** The parts of a data URL with Base64 data. Images are long, so no pattern runs over the data. */
export function readDataUrl(address: string): { mediaType: string; data: string } | undefined {
  // In `data:image/PNG;base64,AAAA` the comma is at 21, so only 21 characters are matched. Without
  // a comma the head is empty and nothing matches.
  const comma = address.indexOf(',')
  const head = /^data:([^;,]*)(;[^,]*)?;base64$/i.exec(address.slice(0, Math.max(comma, 0)))
  return head ? { mediaType: (head[1] ?? '').toLowerCase(), data: address.slice(comma + 1) } : undefined
}

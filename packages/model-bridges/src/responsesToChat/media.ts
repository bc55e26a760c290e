/*
 * Converts media parts of Responses input into Chat Completions parts, as far as the upstream's
 * capabilities allow. mediaPart handles a single part. replaceToolMedia walks through a whole tool
 * result, leaves a marker text in place of each media part and collects the converted ones, which
 * the caller has to send behind it.
 */
import { isObject, isText } from '../shared/json'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'
import type { ChatCapabilities } from './capabilities'

export const TOOL_RESULT_MEDIA_MOVED_MARKER = '[The media of this tool result follows in the next user message.]'
export const TOOL_RESULT_MEDIA_OMITTED_MARKER =
  '[Media omitted: this model cannot receive it. Do not guess what it shows; say that it could not be delivered.]'

/**
 * Audio is listed although mediaPart converts none: in a tool result it is thus replaced by the
 * omitted marker and does not stay in the output.
 */
const MEDIA_TYPES = new Set(['input_image', 'input_file', 'file', 'input_audio'])

export const isMedia = (part: unknown): part is JsonObject =>
  isObject(part) && isText(part.type) && MEDIA_TYPES.has(part.type)

function imagePart(part: JsonObject): JsonObject | undefined {
  // The chat part built here carries an address, which an id can't supply. The error makes this
  // known, where undefined would read as an image left out.
  if (isText(part.file_id)) throw new UnsupportedResponsesFeatureError('input_image.file_id')
  // The address comes as plain text or inside an object. A detail on the part itself wins over the
  // one inside.
  const image = isObject(part.image_url) ? part.image_url : { url: part.image_url }
  if (!isText(image.url)) return undefined
  const detail = [part.detail, image.detail].find(isText)
  return { type: 'image_url', image_url: { url: image.url, ...(detail ? { detail } : {}) } }
}

function filePart(part: JsonObject): JsonObject | undefined {
  // The fields stand either under `file` or on the part itself; when `file` is an object, those
  // outside it are ignored.
  const source = isObject(part.file) ? part.file : part
  if (isText(source.file_id)) throw new UnsupportedResponsesFeatureError('input_file.file_id')
  const fields = ['file_data', 'file_url', 'filename'].filter((name) => typeof source[name] === 'string')
  if (!fields.length) return undefined
  return { type: 'file', file: Object.fromEntries(fields.map((name) => [name, source[name]])) }
}

/** The part as the upstream takes it; nothing when it takes no such media. */
export function mediaPart(part: JsonObject, capabilities: ChatCapabilities): JsonObject | undefined {
  switch (part.type) {
    case 'input_image':
      return capabilities.imageInput === 'image_url' ? imagePart(part) : undefined
    case 'input_file':
    case 'file':
      return capabilities.fileInput === 'file' ? filePart(part) : undefined
    default:
      return undefined
  }
}

/** A tool message holds only text: media move behind it, and a text stands where they were. */
export function replaceToolMedia(
  output: unknown,
  capabilities: ChatCapabilities,
): { output: unknown; media: JsonObject[]; isSubstituted: boolean } {
  // Filled in the order of the walk, so the media follow in the same order as their markers.
  const media: JsonObject[] = []
  let isSubstituted = false
  const walk = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(walk)
    if (!isObject(value)) return value
    // Objects and lists are built anew, so the caller's output keeps its media.
    if (!isMedia(value)) return Object.fromEntries(Object.entries(value).map(([key, child]) => [key, walk(child)]))
    // Also set when the media is omitted, so an empty media list does not mean that the output is
    // unchanged.
    isSubstituted = true
    const part = mediaPart(value, capabilities)
    if (part) media.push(part)
    return { type: 'input_text', text: part ? TOOL_RESULT_MEDIA_MOVED_MARKER : TOOL_RESULT_MEDIA_OMITTED_MARKER }
  }
  return { output: walk(output), media, isSubstituted }
}

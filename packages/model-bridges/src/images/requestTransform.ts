import { createHash } from 'node:crypto'
import { isObject } from '../shared/json'
import type { JsonObject } from '../types'
import type { ImageCodec } from './codec'
import { collectChatImages, collectImageRefs, collectResponsesImages, type VisionImageRef } from './findImages'
import { replaceParts } from './inWords'
import { ALLOWED_IMAGE_MEDIA_TYPES, normalizeAtTier, TERMINAL_TIER, TIER_SPECS } from './normalize'
import { imageDimensions, imageMediaType } from './sizes'

/** What the services accept: with many images in one request, the Messages API wants each to be smaller. */
const MAX_EDGE = 8000
const MAX_EDGE_OF_MANY = 2000
const MANY_IMAGES = 20
/** All images of a request must fit into it together. */
const MAX_REQUEST_IMAGE_CHARS = 24 * 1024 * 1024
/** The upstream's cache of the conversation holds until so many more have to go. */
const OMITTED_TOGETHER = 20

const UNREADABLE = '[Image omitted: it could not be brought into a form that can be sent. Do not guess what it shows.]'
const TOO_OLD = '[Image omitted: newer ones have taken its place. Look at it again if you need it.]'

interface EncodedText {
  readonly mediaType: string
  readonly data: string
}

/** An image that came along with a request, in whatever API. */
interface Embedded extends EncodedText {
  readonly part: unknown
  readonly maxEdge: number
  /** The same part with this image, or with a text in its place. */
  write(content: EncodedText | string): JsonObject
}

/**
 * Re-encodes the images of requests that the services would refuse, and leaves out the oldest of too many. The same image
 * always becomes the same, so that the upstream's cache of the conversation holds.
 */
export function createImageNormalizationTransform(loadCodec: () => Promise<ImageCodec | undefined>) {
  const cache = createCache()
  return async (body: JsonObject): Promise<JsonObject> => {
    const images = [
      ...findInMessages(body.messages),
      ...findInAddresses(collectChatImages(body.messages), 'text'),
      ...findInAddresses(collectResponsesImages(body.input), 'input_text'),
    ]
    const startTier = startingTier(images)
    const changed = new Map<unknown, JsonObject>()
    const sizes: number[] = []
    for (const image of images) {
      const isFit = fits(image, startTier)
      const sent = isFit ? image : await cache(image.data, startTier, loadCodec)
      sizes.push(sent?.data.length ?? 0)
      if (!isFit) changed.set(image.part, image.write(sent ?? UNREADABLE))
    }
    for (const image of images.slice(0, countTooMany(sizes))) changed.set(image.part, image.write(TOO_OLD))
    return changed.size ? replaceParts(body, changed) : body
  }
}

function findInMessages(messages: unknown): Embedded[] {
  const refs = collectImageRefs(messages)
  const maxEdge = refs.length > MANY_IMAGES ? MAX_EDGE_OF_MANY : MAX_EDGE
  return refs.flatMap(({ container, index, data, mediaType }) => {
    if (data === undefined) return []
    const write = (content: EncodedText | string): JsonObject =>
      typeof content === 'string'
        ? { type: 'text', text: content }
        : { type: 'image', source: { type: 'base64', media_type: content.mediaType, data: content.data } }
    return [{ part: container[index], mediaType, data, maxEdge, write }]
  })
}

/** OpenAI's APIs take images as addresses, and an address can hold the image itself. */
function findInAddresses(refs: readonly VisionImageRef[], textType: string): Embedded[] {
  return refs.flatMap(({ container, index, imageUrl = '' }) => {
    const start = /^data:([^;,]*);base64,/i.exec(imageUrl)
    if (!start) return []
    const part = container[index] as JsonObject
    const { image_url: address } = part
    const write = (content: EncodedText | string): JsonObject => {
      if (typeof content === 'string') return { type: textType, text: content }
      const url = `data:${content.mediaType};base64,${content.data}`
      return { ...part, image_url: isObject(address) ? { ...address, url } : url }
    }
    const mediaType = (start[1] ?? '').toLowerCase()
    return [{ part, mediaType, data: imageUrl.slice(start[0].length), maxEdge: MAX_EDGE, write }]
  })
}

function startingTier(images: readonly EncodedText[]): number {
  if (sum(images.map(({ data }) => data.length)) <= MAX_REQUEST_IMAGE_CHARS) return 0
  const perImage = (MAX_REQUEST_IMAGE_CHARS / images.length) * 0.75
  const tier = TIER_SPECS.findIndex(({ hardCap }) => hardCap <= perImage)
  return tier < 0 ? TERMINAL_TIER : tier
}

function fits({ mediaType, data: base64, maxEdge }: Embedded, tier: number): boolean {
  const spec = TIER_SPECS[tier]
  if (!spec || base64.length * 0.75 > spec.hardCap) return false
  const data = Buffer.from(base64, 'base64')
  const size = imageDimensions(data)
  return (
    ALLOWED_IMAGE_MEDIA_TYPES.has(mediaType) &&
    imageMediaType(data) === mediaType &&
    size !== undefined &&
    Math.max(size.width, size.height) <= maxEdge
  )
}

/** How many of the oldest have to go, so that the others fit. The newest always stays. */
function countTooMany(sizes: readonly number[]): number {
  let left = sum(sizes)
  let count = 0
  for (; left > MAX_REQUEST_IMAGE_CHARS && count < sizes.length - 1; count++) left -= sizes[count] ?? 0
  const inSteps = Math.ceil(count / OMITTED_TOGETHER) * OMITTED_TOGETHER
  return inSteps + OMITTED_TOGETHER <= sizes.length ? inSteps : count
}

const sum = (sizes: readonly number[]) => sizes.reduce((total, size) => total + size, 0)

const MAX_CACHED_CHARS = 64 * 1024 * 1024

/** A conversation sends its images again with every request. */
function createCache() {
  const known = new Map<string, EncodedText | undefined>()
  let total = 0
  return async (base64: string, tier: number, loadCodec: () => Promise<ImageCodec | undefined>) => {
    const key = `${tier}:${createHash('sha256').update(base64).digest('base64')}`
    if (known.has(key)) {
      const image = known.get(key)
      known.delete(key)
      known.set(key, image)
      return image
    }
    const data = Buffer.from(base64, 'base64')
    const normalized = await normalizeAtTier(data, imageMediaType(data) ?? '', tier, await loadCodec())
    const image = normalized && { mediaType: normalized.mediaType, data: normalized.data.toString('base64') }
    known.set(key, image)
    total += image?.data.length ?? 0
    for (const [oldest, kept] of known) {
      if (total <= MAX_CACHED_CHARS) break
      known.delete(oldest)
      total -= kept?.data.length ?? 0
    }
    return image
  }
}

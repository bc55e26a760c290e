import { createHash } from 'node:crypto'
import type { JsonObject, RequestTransform } from '../types'
import type { ImageCodec } from './codec'
import { collectImageRefs, type ImageRef } from './find'
import { replaceParts } from './inWords'
import { ALLOWED_IMAGE_MEDIA_TYPES, normalizeAtTier, TERMINAL_TIER, TIER_SPECS } from './normalize'
import { imageDimensions, imageMediaType } from './sizes'

/** What the Messages API accepts: with many images in one request, each must be smaller. */
const MAX_EDGE = 8000
const MAX_EDGE_OF_MANY = 2000
const MANY_IMAGES = 20
/** All images of a request must fit into it together. */
const MAX_REQUEST_IMAGE_CHARS = 24 * 1024 * 1024

const OMITTED = {
  type: 'text',
  text: '[Image omitted: it could not be brought into a form that can be sent. Do not guess what it shows.]',
}

/**
 * Re-encodes the images of Messages requests that the API would refuse. The same image always becomes the same, so that
 * the upstream's cache of the conversation holds.
 */
export function createImageNormalizationTransform(loadCodec: () => Promise<ImageCodec | undefined>): RequestTransform {
  const cache = createCache()
  return async (body) => {
    const refs = collectImageRefs(body.messages)
    const startTier = startingTier(refs)
    const changed = new Map<unknown, JsonObject>()
    for (const ref of refs) {
      if (ref.data === undefined || fits(ref, ref.data, refs.length, startTier)) continue
      changed.set(ref.container[ref.index], await cache(ref.data, startTier, loadCodec))
    }
    return changed.size ? replaceParts(body, changed) : undefined
  }
}

function startingTier(refs: readonly ImageRef[]): number {
  const chars = refs.reduce((sum, { data }) => sum + (data?.length ?? 0), 0)
  if (chars <= MAX_REQUEST_IMAGE_CHARS) return 0
  const perImage = (MAX_REQUEST_IMAGE_CHARS / refs.length) * 0.75
  const tier = TIER_SPECS.findIndex(({ hardCap }) => hardCap <= perImage)
  return tier < 0 ? TERMINAL_TIER : tier
}

function fits({ mediaType }: ImageRef, base64: string, count: number, tier: number): boolean {
  const spec = TIER_SPECS[tier]
  if (!spec || base64.length * 0.75 > spec.hardCap) return false
  const data = Buffer.from(base64, 'base64')
  const size = imageDimensions(data)
  const maxEdge = count > MANY_IMAGES ? MAX_EDGE_OF_MANY : MAX_EDGE
  return (
    ALLOWED_IMAGE_MEDIA_TYPES.has(mediaType) &&
    imageMediaType(data) === mediaType &&
    size !== undefined &&
    Math.max(size.width, size.height) <= maxEdge
  )
}

const MAX_CACHED_CHARS = 64 * 1024 * 1024

/** A conversation sends its images again with every request. */
function createCache() {
  const blocks = new Map<string, { readonly block: JsonObject; readonly chars: number }>()
  let total = 0
  return async (base64: string, tier: number, loadCodec: () => Promise<ImageCodec | undefined>) => {
    const key = `${tier}:${createHash('sha256').update(base64).digest('base64')}`
    const known = blocks.get(key)
    if (known) {
      blocks.delete(key)
      blocks.set(key, known)
      return known.block
    }
    const data = Buffer.from(base64, 'base64')
    const image = await normalizeAtTier(data, imageMediaType(data) ?? '', tier, await loadCodec())
    const encoded = image?.data.toString('base64')
    const source = { type: 'base64', media_type: image?.mediaType, data: encoded }
    const block: JsonObject = image ? { type: 'image', source } : OMITTED
    const chars = encoded?.length ?? 0
    blocks.set(key, { block, chars })
    total += chars
    for (const [oldest, entry] of blocks) {
      if (total <= MAX_CACHED_CHARS) break
      blocks.delete(oldest)
      total -= entry.chars
    }
    return block
  }
}

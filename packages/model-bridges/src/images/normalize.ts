import type { EncodedImage, ImageCodec, TierSpec } from './codec'

export const ALLOWED_IMAGE_MEDIA_TYPES: ReadonlySet<string> = new Set([
  'image/png',
  'image/jpeg',
  'image/gif',
  'image/webp',
])

const KIB = 1024

/** From the best picture to the one that still says what it shows. */
export const TIER_SPECS: readonly TierSpec[] = [
  { maxEdge: 2000, qualities: [90, 80], hardCap: 3500 * KIB },
  { maxEdge: 1568, qualities: [80, 70], hardCap: 1000 * KIB },
  { maxEdge: 1024, qualities: [70, 50], hardCap: 400 * KIB },
]
export const TERMINAL_TIER = TIER_SPECS.length - 1

export interface NormalizedImage extends EncodedImage {
  readonly tier: number
}

/** The image as it fits from this tier on; nothing when it can't be sent. */
export async function normalizeAtTier(
  data: Buffer,
  mediaType: string,
  startTier: number,
  codec: ImageCodec | undefined,
): Promise<NormalizedImage | undefined> {
  if (!codec) return ALLOWED_IMAGE_MEDIA_TYPES.has(mediaType) ? { data, mediaType, tier: startTier } : undefined
  for (const [tier, spec] of TIER_SPECS.entries()) {
    if (tier < startTier) continue
    const encoded = await codec.encode(data, spec)
    if (encoded && (encoded.data.length <= spec.hardCap || tier === TERMINAL_TIER)) return { ...encoded, tier }
  }
  return undefined
}

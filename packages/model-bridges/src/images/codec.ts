import type { BridgeLogger } from '../types'

export interface TierSpec {
  /** The longest side in pixels. */
  readonly maxEdge: number
  /** Tried in this order until the image fits. */
  readonly qualities: readonly number[]
  /** The most bytes that are accepted. */
  readonly hardCap: number
}

export interface EncodedImage {
  readonly data: Buffer
  readonly mediaType: string
}

export interface ImageCodec {
  /** The first result that fits, else the smallest; nothing for data that is no image. */
  encode(data: Buffer, spec: TierSpec): Promise<EncodedImage | undefined>
}

/** The part of the image library that is used here. */
interface Pipeline {
  autoOrient(): Pipeline
  resize(options: { width: number; height: number; fit: 'inside'; withoutEnlargement: true }): Pipeline
  flatten(options: { background: string }): Pipeline
  jpeg(options: { quality: number }): Pipeline
  toBuffer(): Promise<Buffer>
}
type OpenImage = (data: Buffer, options: { limitInputPixels: number }) => Pipeline

/** A small file can hold a picture that fills the memory. */
const MAX_PIXELS = 100_000_000
const LIBRARY = 'sharp'

/** Loads the image library when it is first needed. Nothing where it has no build for this computer. */
export async function loadImageCodec(
  logger?: BridgeLogger,
  load: () => Promise<{ default: OpenImage }> = () => import(LIBRARY),
): Promise<ImageCodec | undefined> {
  try {
    return createCodec((await load()).default)
  } catch (error) {
    logger?.warn('images are sent as they are: the image library does not load', { err: error })
    return undefined
  }
}

function createCodec(open: OpenImage): ImageCodec {
  return {
    async encode(data, { maxEdge, qualities, hardCap }) {
      const size = { width: maxEdge, height: maxEdge, fit: 'inside', withoutEnlargement: true } as const
      let smallest: Buffer | undefined
      for (const quality of qualities) {
        const pipeline = open(data, { limitInputPixels: MAX_PIXELS }).autoOrient().resize(size)
        // Every service takes JPEG, which has no transparency.
        const encoded = await pipeline
          .flatten({ background: '#ffffff' })
          .jpeg({ quality })
          .toBuffer()
          .catch(() => undefined)
        if (!encoded) return undefined
        if (!smallest || encoded.length < smallest.length) smallest = encoded
        if (encoded.length <= hardCap) break
      }
      return smallest && { data: smallest, mediaType: 'image/jpeg' }
    },
  }
}

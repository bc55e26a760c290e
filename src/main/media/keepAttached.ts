/*
 * Stores the original bytes of a picture and, where size or edge exceeds AGENT_PICTURE, a second,
 * smaller file for the agent. Without a codec, or when encoding fails, the original serves both.
 */
import type { StoredImage } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { type ImageSize, imageDimensions } from '@marnu/model-bridges/images/sizes'
import { AGENT_PICTURE, MAX_PICTURE_PIXELS } from './limits'
import type { MediaFiles } from './mediaStore'
import type { LoadCodec } from './pictureCodec'

interface AttachedDeps {
  readonly files: Pick<MediaFiles, 'keep'>
  readonly loadCodec: LoadCodec
}

/** The conversation shows a picture as it is; the agent gets a smaller one where it would be too large. */
export async function keepAttached(
  { files, loadCodec }: AttachedDeps,
  bytes: Uint8Array,
  mimeType: string,
): Promise<StoredImage> {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const size = imageDimensions(data)
  // Checked before anything is stored: 20,000 x 20,000 makes 400 million pixels, over the limit of
  // 100 million.
  if (size && size.width * size.height > MAX_PICTURE_PIXELS) throwIpcError('INVALID_PARAMS', 'the picture is too large')
  const stored = await files.keep(bytes, mimeType)
  const small = size && isTooLarge(data, size) ? await (await loadCodec())?.encode(data, AGENT_PICTURE) : undefined
  if (!small || small.data.length >= data.length) return stored
  // The url and filename stay those of the original; only path leads to the smaller file.
  return { ...stored, path: (await files.keep(small.data, small.mediaType)).path }
}

const isTooLarge = (data: Buffer, { width, height }: ImageSize) =>
  data.length > AGENT_PICTURE.hardCap || Math.max(width, height) > AGENT_PICTURE.maxEdge

/*
 * Reads an image file into a base64 data URL and reports a file it can't use as
 * 'unsupported-image', with the cause attached when reading failed.
 */
import { readFile, stat } from 'node:fs/promises'
import { imageMediaType } from '../sizes'
import { VisionBackendError } from './backendError'

export const MAX_IMAGE_BYTES = 20 * 1024 * 1024

const unsupported = (message: string, cause?: unknown) =>
  new VisionBackendError('unsupported-image', message, { cause })

export async function toDataUrl(file: string): Promise<string> {
  // The size is asked first, so that a file over the limit is refused without loading it.
  const { size } = await stat(file).catch((error) => {
    throw unsupported('stat image failed', error)
  })
  if (size > MAX_IMAGE_BYTES) throw unsupported(`image too large (${size} bytes, limit ${MAX_IMAGE_BYTES})`)
  const data = await readFile(file).catch((error) => {
    throw unsupported('read image failed', error)
  })
  // The file can have grown in between.
  if (data.length > MAX_IMAGE_BYTES) {
    throw unsupported(`image too large after read (${data.length} bytes, limit ${MAX_IMAGE_BYTES})`)
  }
  // The type comes from the bytes and not from the file's name, so a PNG called photo.jpg is still
  // labelled image/png.
  const mediaType = imageMediaType(data)
  if (!mediaType) throw unsupported('not a supported image (magic-byte check failed)')
  return `data:${mediaType};base64,${data.toString('base64')}`
}

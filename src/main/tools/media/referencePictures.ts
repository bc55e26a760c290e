import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { parseBlobUrl, storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import { imageMediaType } from '@marnu/model-bridges/images/sizes'
import type { MediaFiles, ReferencePicture } from '../../media/types'
import { refuse, resolvePathInsideRoot, type ToolCaller } from '../framework'

const MAX_PICTURE_BYTES = 50_000_000

/** A picture that an agent names: one of the conversation, or a file of its working directory. */
export async function readReferencePicture(
  name: string,
  { workingDir }: ToolCaller,
  files: Pick<MediaFiles, 'pathOf'>,
): Promise<ReferencePicture> {
  // Agents get the path of what was made, too.
  const blob = parseBlobUrl(name) ?? parseBlobUrl(storedAddressOf(name))
  const path = blob ? files.pathOf(blob) : await resolvePathInsideRoot(workingDir, name)
  const within = blob ? {} : { containWithin: workingDir }
  const bytes = await readBoundedFileFollowLinks(path, MAX_PICTURE_BYTES, within).catch(() => {
    throw refuse('NOT_FOUND', `There is no such picture: ${name}`)
  })
  const mimeType = bytes && imageMediaType(bytes)
  if (bytes && mimeType) return { bytes, mimeType }
  throw refuse('MEDIA_INPUT_INVALID', `"${name}" is no PNG, JPEG, GIF or WebP picture of at most 50 MB.`)
}

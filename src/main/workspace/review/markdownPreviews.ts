/*
 * Reads the markdown side that `resolveSides` picks, the new one before the old, and turns each
 * outcome into a state with its facts. Blobs are measured before they are read, while working tree
 * files are only measured by what was read. Failures within the `try` come back as a state, not as
 * a rejection.
 */
import path from 'node:path'
import type { MarkdownPreview } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { MARKDOWN_PREVIEW_MAX_BYTES } from './limits'
import { type PreviewedFile, readBlob, readBlobSize, resolveSides } from './previewSides'
import { RepoContainedPathError, type Repository, readReviewWorktreePrefix } from './repository'

/** The text of a changed document as it is now, or as it was when it was deleted. */
export async function readMarkdownPreview(repository: Repository, file: PreviewedFile): Promise<MarkdownPreview> {
  const { id: diffId, path: name } = file.diff
  const baseDir = path.dirname(path.join(repository.root, name))
  const unavailable = (
    state: Exclude<MarkdownPreview['state'], 'loaded'>,
    facts: { size?: number; error?: string },
  ) => ({
    ...{ diffId, state, baseDir, ...facts },
  })
  try {
    const sides = await resolveSides(repository, file)
    const side = sides.new ?? sides.old
    if (!side) return unavailable('source-missing', { error: 'the file has no content' })
    if (side.kind === 'oid') {
      if (side.oid === null) return unavailable('missing', { error: 'markdown blob is unavailable' })
      const size = await readBlobSize(repository, side.oid)
      // Asking for the size first spares reading a huge blob, and the answer can give its full
      // size.
      if (size > MARKDOWN_PREVIEW_MAX_BYTES) return unavailable('too-large', { size })
    }
    const content =
      side.kind === 'worktree'
        ? await readReviewWorktreePrefix(repository.root, side.path, MARKDOWN_PREVIEW_MAX_BYTES + 1)
        : await readBlob(repository, side.oid ?? '', MARKDOWN_PREVIEW_MAX_BYTES)
    // One byte over the limit was asked for, so a length of 2097153 shows that a file is too large
    // without reading the rest.
    if (content.length > MARKDOWN_PREVIEW_MAX_BYTES) return unavailable('too-large', { size: content.length })
    return { diffId, state: 'loaded', text: content.toString(), size: content.length, baseDir }
  } catch (error) {
    const isMissing = error instanceof RepoContainedPathError && error.code === 'missing'
    return unavailable(isMissing ? 'missing' : 'read-error', { error: errorText(error) })
  }
}

/*
 * Turns the old and the new side of a changed image into data URLs. Each side is located as a git
 * blob or a file in the working tree, measured, looked up in the cache and only then read. A side
 * that can't be shown carries an error text, so the other side still appears. The cache is handed
 * in by the caller and drops the entries that were used longest ago once it holds too many or too
 * many bytes.
 */
import fs from 'node:fs/promises'
import type { ImagePreview, ImageSide } from '@marnu/maker-shared/channels'
import { errorText } from '../../foundation/errorCode'
import { IMAGE_PREVIEW_CACHE_MAX_BYTES, IMAGE_PREVIEW_CACHE_MAX_ENTRIES, IMAGE_PREVIEW_MAX_BYTES } from './limits'
import { type PreviewedFile, readBlob, readBlobSize, resolveSides, type SideLocation } from './previewSides'
import { fileAddress, type Repository, readReviewWorktreePrefix, resolveRepoContainedRealPath } from './repository'

/** Both pictures of a changed one. */
export async function readImagePreview(
  repository: Repository | null,
  file: PreviewedFile,
  cache: ImagePreviewDataUrlCache,
): Promise<ImagePreview> {
  const { diff } = file
  const answer = (old: ImageSide | null, now: ImageSide | null) => ({
    diffId: diff.id,
    old,
    new: now,
    maxBytes: IMAGE_PREVIEW_MAX_BYTES,
  })
  if (!repository || !mimeForPath(diff.path)) return answer(null, null)
  const sides = await resolveSides(repository, file)
  return answer(
    ...(await Promise.all([readSide(repository, sides.old, cache), readSide(repository, sides.new, cache)])),
  )
}

async function readSide(
  repository: Repository,
  side: SideLocation,
  cache: ImagePreviewDataUrlCache,
): Promise<ImageSide | null> {
  // The type is taken from each side's own path, since a rename can change the extension.
  const mime = side && mimeForPath(side.path)
  if (!side || !mime) return null
  const oid = side.kind === 'oid' ? side.oid : null
  const missing = (error: string, size: number | null = null): ImageSide => ({
    ...{ present: false, oid, mime, size, dataUrl: null, error },
  })
  try {
    const found = side.kind === 'worktree' ? await findFile(repository, side.path) : await findBlob(repository, oid)
    // A string is the reason why there is no picture.
    if (typeof found === 'string') return missing(found)
    if (found.size > IMAGE_PREVIEW_MAX_BYTES) return missing(TOO_LARGE, found.size)
    // The type is part of the key because it is written into the data URL: the same blob under a
    // .png and an .ico name needs two entries.
    const key = `${found.key}:${mime}`
    const known = cache.get(key)
    if (known !== null) return { present: true, oid, mime, size: found.size, dataUrl: known, error: null }
    const content = await found.read()
    // The file may have grown since it was measured, so the length of what was really read is
    // checked too.
    if (content.length > IMAGE_PREVIEW_MAX_BYTES) return missing(TOO_LARGE, content.length)
    // With Git LFS the repository may hold a short text pointer in place of the picture, which
    // would give a broken image.
    if (content.subarray(0, LFS_POINTER.length).equals(LFS_POINTER)) return missing('image content is kept in Git LFS')
    const dataUrl = `data:${mime};base64,${content.toString('base64')}`
    cache.set(key, dataUrl, content.length)
    return { present: true, oid, mime, size: content.length, dataUrl, error: null }
  } catch (error) {
    return missing(errorText(error))
  }
}

const TOO_LARGE = 'image is too large to preview'
const LFS_POINTER = Buffer.from('version https://git-lfs.github.com/spec/')

interface FoundImage {
  /** Another content has another key. */
  readonly key: string
  readonly size: number
  read(): Promise<Buffer>
}

async function findBlob(repository: Repository, oid: string | null): Promise<FoundImage | string> {
  if (oid === null) return 'image blob is unavailable'
  const size = await readBlobSize(repository, oid)
  return { key: `oid:${oid}`, size, read: () => readBlob(repository, oid, IMAGE_PREVIEW_MAX_BYTES) }
}

async function findFile({ root }: Repository, path: string): Promise<FoundImage | string> {
  // lstat looks at the link itself, where stat would follow it. If it fails, the steps below
  // report the problem.
  if ((await fs.lstat(fileAddress(root, path)).catch(() => null))?.isSymbolicLink()) {
    return 'image symlink preview is unavailable'
  }
  const stat = await fs.stat(await resolveRepoContainedRealPath(root, path))
  if (!stat.isFile()) return 'image file is unavailable'
  // The size and the time of change stand in for the content, so an edited file gets a new key
  // without being read.
  return {
    key: `worktree:${root}:${path}:${stat.size}:${stat.mtimeMs}`,
    size: stat.size,
    // The extra byte lets the caller notice content beyond the limit.
    read: () => readReviewWorktreePrefix(root, path, IMAGE_PREVIEW_MAX_BYTES + 1),
  }
}

const MIMES: Readonly<Record<string, string>> = {
  png: 'image/png',
  apng: 'image/apng',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  bmp: 'image/bmp',
  ico: 'image/x-icon',
  svg: 'image/svg+xml',
}

function mimeForPath(path: string): string | null {
  // Takes what follows the last dot, in any case: "a/b.min.PNG" gives png. Names without an
  // extension give null.
  return MIMES[/\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? ''] ?? null
}

interface CacheLimits {
  readonly maxEntries?: number
  readonly maxBytes?: number
}

/** The pictures that were looked at last. */
export class ImagePreviewDataUrlCache {
  /**
   * A Map keeps the order of insertion, so the first key is the one used longest ago.
   */
  readonly #items = new Map<string, { readonly dataUrl: string; readonly byteLength: number }>()
  readonly #maxEntries: number
  readonly #maxBytes: number
  #totalBytes = 0

  constructor(limits: CacheLimits = {}) {
    this.#maxEntries = limits.maxEntries ?? IMAGE_PREVIEW_CACHE_MAX_ENTRIES
    this.#maxBytes = limits.maxBytes ?? IMAGE_PREVIEW_CACHE_MAX_BYTES
  }

  get(key: string): string | null {
    const item = this.#items.get(key)
    if (!item) return null
    // Taking the item out and putting it back moves it to the end, away from the next removal.
    this.#items.delete(key)
    this.#items.set(key, item)
    return item.dataUrl
  }

  set(key: string, dataUrl: string, byteLength: number): void {
    // Such a picture would push out all others and then itself.
    if (byteLength > this.#maxBytes) return
    this.#remove(key)
    this.#items.set(key, { dataUrl, byteLength })
    this.#totalBytes += byteLength
    // With a limit of 10 bytes and items of 6 and 3, adding 4 makes 13; the first goes, 7 remain,
    // and the loop stops. byteLength is the size of the picture, not of its longer base64 text.
    for (const oldest of this.#items.keys()) {
      if (this.#items.size <= this.#maxEntries && this.#totalBytes <= this.#maxBytes) break
      this.#remove(oldest)
    }
  }

  clear(): void {
    this.#items.clear()
    this.#totalBytes = 0
  }

  #remove(key: string): void {
    // The size has to be subtracted while the item is still there. An unknown key subtracts 0.
    this.#totalBytes -= this.#items.get(key)?.byteLength ?? 0
    this.#items.delete(key)
  }
}

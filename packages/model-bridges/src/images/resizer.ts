/*
 * Gives a path to a picture small enough for the first tier, making a JPEG-named copy when the
 * source is too large. Copies are named by the hash of the source's bytes, so the folder itself is
 * the cache and needs no index. Their modification time records the last use, and after a new copy
 * is stored the least recently used ones are deleted.
 */
import { createHash, randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rename, rm, stat, utimes, writeFile } from 'node:fs/promises'
import path from 'node:path'
import type { ImageCodec } from './codec'
import { normalizeAtTier, TIER_SPECS } from './normalize'
import { imageDimensions, imageMediaType } from './sizes'

const MAX_SOURCE_BYTES = 64 * 1024 * 1024
const MAX_COPIES = 200

export interface ImageResizer {
  /** The path of a smaller copy, or the same path for an image that is small enough. */
  process(file: string): Promise<string>
}

/** Keeps the smaller copies in a folder of its own, the latest of them. */
export function createImageResizer({
  folder,
  loadCodec,
}: {
  readonly folder: string
  readonly loadCodec: () => Promise<ImageCodec | undefined>
}): ImageResizer {
  return {
    async process(file) {
      const [spec] = TIER_SPECS
      const { size } = await stat(file)
      // Checked before reading, so that a huge file never gets into memory; it is passed on as it
      // is.
      if (!spec || size > MAX_SOURCE_BYTES) return file
      const data = await readFile(file)
      const edges = imageDimensions(data)
      const isSmall = edges && data.length <= spec.hardCap && Math.max(edges.width, edges.height) <= spec.maxEdge
      if (!edges || isSmall) return file
      const copy = path.join(folder, `${createHash('sha256').update(data).digest('hex')}.jpg`)
      const now = new Date()
      // Whatever was read lately is not the next to go.
      const isKnown = await utimes(copy, now, now).then(
        () => true,
        () => false,
      )
      // Setting the times doubles as the test for existence: it fails when there is no such copy.
      if (isKnown) return copy
      const codec = await loadCodec()
      const image = codec && (await normalizeAtTier(data, imageMediaType(data) ?? '', 0, codec))
      if (!image) return file
      await mkdir(folder, { recursive: true, mode: 0o700 })
      // Written under a random name and then renamed, so that a parallel call finds either a whole
      // copy or none.
      const draft = `${copy}.${randomUUID()}`
      await writeFile(draft, image.data, { mode: 0o600 })
      await rename(draft, copy)
      await dropOldest(folder)
      return copy
    },
  }
}

async function dropOldest(folder: string): Promise<void> {
  const names = await readdir(folder)
  if (names.length <= MAX_COPIES) return
  const files = await Promise.all(
    names.map(async (name) => {
      const file = path.join(folder, name)
      return {
        file,
        time: await stat(file).then(
          (one) => one.mtimeMs,
          () => 0,
        ),
      }
    }),
  )
  // Newest first, so the slice holds what is beyond the limit: with 203 files, the three oldest.
  const old = files.sort((a, b) => b.time - a.time).slice(MAX_COPIES)
  await Promise.all(old.map(({ file }) => rm(file, { force: true })))
}

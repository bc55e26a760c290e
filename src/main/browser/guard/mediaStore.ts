/*
 * Stores bytes under a media folder, in files named by their hash and type, and returns path and
 * size. Size is checked before anything is written. A save into the screenshot folder also clears
 * that folder of old files; other folders are left to grow.
 */
import { createHash } from 'node:crypto'
import { mkdir, readdir, rm, stat } from 'node:fs/promises'
import path from 'node:path'
import { openWorkspaceRoot } from '@marnu/host-files/boundary'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'

const MIB = 1024 * 1024
const MAX_BYTES = 25 * MIB
/** Pictures of pages that nobody will ask for any more. */
const SCREENSHOTS = 'browser'
const KEPT_MS = 7 * 24 * 3_600_000
const KEPT_BYTES = 200 * MIB

const EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/svg+xml': 'svg',
  'audio/mpeg': 'mp3',
  'audio/wav': 'wav',
  'audio/ogg': 'ogg',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'application/pdf': 'pdf',
  'application/json': 'json',
  'application/zip': 'zip',
  'text/plain': 'txt',
  'text/html': 'html',
  'text/csv': 'csv',
}

/** Files that came in for pages or from them, each under the hash of its bytes. */
export function createMediaStore(mediaRoot: string, now = Date.now) {
  return async function saveMediaBuffer(
    buffer: Uint8Array,
    contentType: string,
    subdir = 'inbound',
    maxBytes = MAX_BYTES,
  ): Promise<{ readonly path: string; readonly size: number }> {
    if (buffer.length > maxBytes) throw new Error(`Media exceeds ${Math.round(maxBytes / MIB)}MB limit`)
    // "Image/PNG; q=1" becomes "image/png", as the table's keys are lower case without parameters.
    // Unknown types end in "bin".
    const type = contentType.split(';', 1)[0]?.trim().toLowerCase() ?? ''
    // Equal bytes of equal type get the same name, so saving them again adds no second file.
    const hash = createHash('sha256').update(buffer).digest('hex').slice(0, 16)
    const name = `${hash}.${EXTENSIONS[type] ?? 'bin'}`
    const folder = path.join(mediaRoot, subdir)
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // The folder has to exist before it is opened as the root for the write.
    const root = await openWorkspaceRoot(folder)
    await writeFileInRoot(root, { relativePath: name, data: buffer, mode: 0o600 })
    if (subdir === SCREENSHOTS) await removeOld(folder, now())
    return { path: path.join(folder, name), size: buffer.length }
  }
}

/** The newest stay, as far as they are young and small enough together. */
async function removeOld(folder: string, now: number): Promise<void> {
  const files = await Promise.all(
    (await readdir(folder)).map(async (name) => {
      const status = await stat(path.join(folder, name)).catch(() => undefined) // another one has removed it
      return status?.isFile() ? [{ name, size: status.size, at: status.mtimeMs }] : []
    }),
  )
  let size = 0
  for (const file of files.flat().sort((a, b) => b.at - a.at)) {
    // Removed files count as well, so once the sum passes the limit everything older goes too:
    // with 150, 60 and 10 MiB from newest to oldest, the 60 makes 210 and goes, and the 10 follows
    // though it would have fitted.
    size += file.size
    if (now - file.at > KEPT_MS || size > KEPT_BYTES) await rm(path.join(folder, file.name), { force: true })
  }
}

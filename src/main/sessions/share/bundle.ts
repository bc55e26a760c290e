/*
 * Packs a folder of staged session files and separate media files into one file, and reads such a
 * file back. Packing measures first, zips, then puts a plain header before the archive or seals it
 * with a password, and swaps the result into place. Reading takes the manifest first, since it
 * says how many session folders must follow; what is left over is then sorted into agent data and
 * media. The same size and count limits hold in both directions.
 */
import { createHash } from 'node:crypto'
import { mkdir, open, readdir, readFile, rename, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { isPreviewRole } from '@marnu/maker-shared/messageRoles'
import { parseJson } from '@marnu/maker-shared/records'
import { ArchiveError, listArchivedFiles } from '../../foundation/archivedFiles'
import { zip } from '../../foundation/zip'
import { MAX_SHARE_BYTES, MAX_SHARE_FILES } from './limits'
import { parseManifest, parseSharedSession, type SharedSession, type ShareManifest } from './manifest'
import { readSharedMessage } from './sharedMessage'
import { encodePlainHeader, openPayload, sealPayload } from './shareFile'

export const MANIFEST = 'manifest.json'
export const MESSAGES = 'messages.jsonl'
export const SESSION = 'session.json'
/** Of a session: what its agent has kept of the conversation. */
export const AGENT_FOLDER = 'agent'
export const MEDIA_FOLDER = 'media'
/** Of the one that is opened, and after it those of its workers. */
export const sessionFolder = (index: number): string => `sessions/${index}`

export interface PackOrder {
  /** All in it goes into the file, under its name there. */
  readonly folder: string
  readonly media: readonly { readonly name: string; readonly path: string }[]
  readonly target: string
  /** Beside the target. It takes its place as a whole; whoever ends this thread removes it. */
  readonly unfinished: string
  readonly password: string | null
}

/** Whatever lay at the target before stays until all is written. */
export async function packBundle(order: PackOrder, tell: (part: number) => void): Promise<void> {
  const { folder, media, target, unfinished, password } = order
  const entries = await readdir(folder, { recursive: true, withFileTypes: true })
  // Folders and symbolic links are left out. Slashes replace the platform's separator because the
  // reader looks names up with slashes, such as sessions/0/messages.jsonl.
  const staged = entries.flatMap((entry) => {
    const file = path.join(entry.parentPath, entry.name)
    return entry.isFile() ? { name: path.relative(folder, file).replaceAll(path.sep, '/'), path: file } : []
  })
  const files = [...staged, ...media]
  const sizes = await Promise.all(files.map(async (file) => (await stat(file.path)).size))
  const total = sizes.reduce((sum, size) => sum + size, 0)
  if (total > MAX_SHARE_BYTES || files.length > MAX_SHARE_FILES) {
    throwIpcError('SHARE_EXPORT_FAILED', 'the session is too large for a file')
  }
  let done = 0
  const archive = await zip(
    files.map((file, index) => ({
      name: file.name,
      content() {
        // Told before the file is read: sizes of 30 and 70 report 0, then 0.3. The 1 prevents a
        // division by zero when there are only empty files.
        tell(done / Math.max(total, 1))
        done += sizes[index] ?? 0
        return readFile(file.path)
      },
    })),
    { storesRepetition: true },
  )
  const parts = password === null ? [encodePlainHeader(), archive] : await sealPayload(archive, password)
  // 'wx' fails if the name is taken, so this never writes over another file.
  const written = await open(unfinished, 'wx', 0o600)
  try {
    for (const part of parts) await written.writeFile(part)
    // The bytes must reach the disk before the rename, or a crash could leave the target's name on
    // an incomplete file.
    await written.sync()
  } finally {
    await written.close()
  }
  await rename(unfinished, target)
}

export interface ReadOrder {
  readonly file: string
  readonly password: string | null
  /** Where its parts are written to; null only looks at them. */
  readonly folder: string | null
}

export interface ReadBundle {
  /** By its bytes. */
  readonly fileId: string
  readonly manifest: ShareManifest
  readonly sessions: readonly (SharedSession & { readonly lastMessageAt: number })[]
  /** Names in the media store. */
  readonly media: readonly string[]
  readonly messageCount: number
}

/** Looks at all that the file holds before any of it counts. */
export async function readBundle(
  { file, password, folder }: ReadOrder,
  tell: (part: number) => void,
): Promise<ReadBundle> {
  if ((await stat(file)).size > MAX_SHARE_BYTES) throwIpcError('SHARE_FILE_INVALID', 'the file is too large')
  const fileBytes = await readFile(file)
  const { zipBytes } = await openPayload(fileBytes, password)
  try {
    return {
      fileId: createHash('sha256').update(fileBytes).digest('hex'),
      ...(await readArchive(zipBytes, folder, tell)),
    }
  } catch (error) {
    // throwIpcError throws by itself; the outer throw passes on whatever is no ArchiveError, such
    // as refusals the parsers have already worded.
    throw error instanceof ArchiveError ? throwIpcError('SHARE_FILE_INVALID', error.message) : error
  }
}

async function readArchive(zipBytes: Buffer, folder: string | null, tell: (part: number) => void) {
  const limits = { maxBytes: MAX_SHARE_BYTES, maxFiles: MAX_SHARE_FILES }
  const files = new Map(listArchivedFiles(zipBytes, limits).map((file) => [file.path, file]))
  // A name that is taken leaves the map, so the last loop sees only entries that nothing has asked
  // for by name.
  const take = async (name: string): Promise<Buffer> => {
    const found = files.get(name)
    files.delete(name)
    return found ? (await found.read()).bytes : throwIpcError('SHARE_FILE_INVALID', `${name} missing`)
  }
  // Does nothing when the file is only looked at. Writing a name a second time fails on 'wx'
  // instead of replacing the first.
  const keep = async (name: string, bytes: Buffer) => {
    if (folder === null) return
    const target = path.join(folder, name)
    await mkdir(path.dirname(target), { recursive: true, mode: 0o700 })
    await writeFile(target, bytes, { flag: 'wx', mode: 0o600 })
  }

  const manifest = parseManifest((await take(MANIFEST)).toString('utf8'))
  const sessions = []
  let messageCount = 0
  // Number 0 is the lead and workers start at 1, hence `<=`: two workers need folders 0, 1 and 2,
  // and without a team only folder 0 is read.
  for (let index = 0; index <= (manifest.orca?.workers.length ?? 0); index++) {
    const own = sessionFolder(index)
    const session = parseSharedSession((await take(`${own}/${SESSION}`)).toString('utf8'), `${own}/${SESSION}`)
    const said = readMessages(await take(`${own}/${MESSAGES}`))
    // Stores the lines as readMessages rebuilt them, not the bytes from the archive.
    await keep(`${own}/${MESSAGES}`, said.kept)
    sessions.push({ ...session, lastMessageAt: said.lastMessageAt })
    messageCount += said.count
  }
  const media: string[] = []
  const total = files.size
  for (const [name, left] of files) {
    // Deleting from a Map during its own iteration is allowed, and the shrinking size gives the
    // progress: four files report 0, 0.25, 0.5 and 0.75. An empty map never gets here, so `total`
    // is not 0.
    tell((total - files.size) / total)
    const { bytes } = await left.read()
    files.delete(name)
    const [, index, blob] = BESIDE.exec(name) ?? []
    // `index` is text, so '0' passes the first test. Agent data of a session the manifest does not
    // account for is dropped: with two sessions, what lies under sessions/2 is not written.
    if (index && Number(index) < sessions.length) await keep(name, bytes)
    if (blob) {
      const { hash } = parseBlobUrl(`marnu-media://blobs/${blob}`) ?? {}
      // A name without a readable hash leaves `hash` undefined, which equals no digest, so it is
      // refused as well.
      if (hash !== createHash('sha256').update(bytes).digest('hex')) {
        throwIpcError('SHARE_FILE_INVALID', `${name} is not what it says`)
      }
      await keep(name, bytes)
      media.push(blob)
    }
  }
  return { manifest, sessions, media, messageCount }
}

/** What an agent has kept, or a file of the media store. */
const BESIDE = new RegExp(`^(?:sessions/(\\d{1,3})/${AGENT_FOLDER}/.+|${MEDIA_FOLDER}/([^/]+))$`)

/** The lines of all messages that are taken over, as they are stored. */
function readMessages(lines: Buffer) {
  const now = Date.now()
  const kept: string[] = []
  let count = 0
  let lastMessageAt = 0
  // Cuts at newline bytes and decodes line by line, because one string of everything could exceed
  // what Node can hold. For 'a\nb' the ranges are 0 to 1 and 2 to 3; a last line needs no newline.
  for (let from = 0; from < lines.length; ) {
    const end = lines.indexOf('\n', from)
    const to = end < 0 ? lines.length : end
    const line = lines.toString('utf8', from, to).trim()
    from = to + 1
    if (!line) continue
    const message = readSharedMessage(parseJson(line), now)
    // Undefined refuses the whole file, while any other empty answer only leaves out this message.
    if (message === undefined) throwIpcError('SHARE_FILE_INVALID', 'a message is damaged')
    if (!message) continue
    // Only these roles are counted, but each kept message can move `lastMessageAt`, which stays 0
    // when none is kept.
    if (isPreviewRole(message.role)) count++
    lastMessageAt = Math.max(lastMessageAt, message.createdAt)
    kept.push(`${JSON.stringify(message)}\n`)
  }
  return { kept: Buffer.concat(kept.map((line) => Buffer.from(line))), count, lastMessageAt }
}

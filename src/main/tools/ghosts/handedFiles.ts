/*
 * Turns the files and media addresses that an agent names for a call into addresses that a plug-in
 * can load, and records which plug-in may read what. findAttachments only resolves and checks the
 * names; the reading is left to handOver, which puts each local file into the store, grants it and
 * answers with its address. grantNamedMedia only grants, for addresses that stand somewhere in the
 * arguments. Both end in grant, which writes to media_refs and also keeps a plug-in's rows there
 * to a limit.
 */
import { randomUUID } from 'node:crypto'
import { realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isWithin } from '@marnu/host-files/places'
import {
  type Blob,
  MEDIA_TYPES,
  parseBlobUrl,
  SERVED_MEDIA_PREFIX,
  storedAddressOf,
} from '@marnu/maker-shared/mediaAddress'
import { isRecord } from '@marnu/maker-shared/records'
import type { CaptureOwner, OwnerWork } from '../../foundation/ownerWork'
import type { MediaFiles } from '../../media/types'
import { type ReadTurnRights, refuse, type ToolCaller } from '../framework'
import { MAX_ATTACHMENT_BYTES, MAX_GRANTS } from './limits'

interface LocalFile {
  readonly kind: 'inside-workdir' | 'outside-workdir'
  readonly absPath: string
  /** Where it has to lie still when it is read. */
  readonly within: string | undefined
  readonly mimeType: string
  readonly size: number
  readonly name: string
}

type LocalAttachment =
  | LocalFile
  | { readonly kind: 'not-local' }
  | { readonly kind: 'unsupported-type'; readonly ext: string; readonly name: string }

/** Those that a call hands over, none of them read yet. */
export interface Attachments {
  readonly found: readonly (Blob | LocalFile)[]
  readonly isOutside: boolean
}

/** A medium as a plug-in gets it: its logic and its pages load the address from their own site. */
export interface HandedFile {
  readonly url: string
  readonly name: string
  readonly mimeType: string
}

interface HandingDeps {
  readonly captureOwner: CaptureOwner
  readonly files: Pick<MediaFiles, 'keep' | 'pathOf'>
}

/** Where a file lies that an agent wants to hand over. */
export async function classifyLocalAttachmentPath(file: string, workingDir: string): Promise<LocalAttachment> {
  if (file.includes('\0')) return { kind: 'not-local' }
  // Links are followed first, so place, extension and name are those of the real file: an a.png in
  // the folder that links to /tmp/b.txt counts as /tmp/b.txt. An absolute name takes no notice of
  // workingDir.
  const absPath = await realpath(path.resolve(workingDir, file)).catch(() => undefined)
  const status = absPath === undefined ? undefined : await stat(absPath).catch(() => undefined)
  if (!absPath || !status?.isFile()) return { kind: 'not-local' }
  const [ext, name] = [path.extname(absPath).toLowerCase(), path.basename(absPath)]
  const mimeType = MEDIA_TYPES[ext === '.jpeg' ? '.jpg' : ext]
  if (!mimeType) return { kind: 'unsupported-type', ext, name }
  // The folder has to be resolved like the file. Were it reached through a link, its own files
  // would otherwise compare as outside.
  const root = await realpath(workingDir)
  const about = { absPath, mimeType, size: status.size, name }
  return isWithin(root, absPath)
    ? { kind: 'inside-workdir', within: root, ...about }
    : { kind: 'outside-workdir', within: undefined, ...about }
}

/** What lies outside the session's folder is open to the user's own words alone, and only while they are worked on. */
export function requireOwnTurn({ sessionId }: ToolCaller, rightsOf: ReadTurnRights): void {
  if (!sessionId) {
    throw refuse(
      'NO_SESSION_CONTEXT',
      '当前调用无法确认任务实例，不能读写工作目录外的路径。请在本机已打开的任务里重试。',
    )
  }
  const rights = rightsOf(sessionId)
  if (!rights) throw refuse('TASK_UNAVAILABLE', '当前任务实例已失效，不能读写工作目录外的路径。请用当前任务重试。')
  if (rights.trust === 'others') {
    throw refuse('PERMISSION_DENIED', "In a turn of others a plug-in gets only files of the session's folder.")
  }
}

/** The media that an agent names for a call, as they are known before anybody is asked. */
export async function findAttachments(
  names: readonly string[],
  caller: ToolCaller,
  rightsOf: ReadTurnRights,
): Promise<Attachments> {
  const found: (Blob | LocalFile)[] = []
  // The first name that is refused ends the whole call; no file has been read or granted by then.
  for (const name of names) {
    // Agents get the path of what was made in the conversation, too.
    const blob = parseBlobUrl(name) ?? parseBlobUrl(storedAddressOf(name))
    const file = blob ?? (await classifyLocalAttachmentPath(name, caller.workingDir))
    if ('kind' in file) {
      if (file.kind === 'not-local') throw refuse('NOT_FOUND', `There is no such file: ${name}`)
      if (file.kind === 'unsupported-type') {
        throw refuse('UNSUPPORTED_TYPE', `Plug-ins take pictures, sound, films and models, no "${file.ext}": ${name}`)
      }
      // The size is the one from stat: exactly 50,000,000 bytes pass, one more is refused. keep
      // sets the same bound again, as the file may have grown since.
      if (file.size > MAX_ATTACHMENT_BYTES) throw refuse('TOO_LARGE', `A file has at most 50 MB: ${name}`)
      if (file.kind === 'outside-workdir') requireOwnTurn(caller, rightsOf)
    }
    found.push(file)
  }
  return { found, isOutside: found.some((file) => 'kind' in file && file.kind === 'outside-workdir') }
}

/** Puts the media into the store, where the plug-in may read them from now on. */
export async function handOver(
  ghostKey: string,
  attachments: Attachments['found'],
  sessionId: string | undefined,
  { files, captureOwner }: HandingDeps,
): Promise<readonly HandedFile[]> {
  // Taken once, before the first await, so that every grant of this call goes to the same owner's
  // database.
  const owner = captureOwner()
  const handed: HandedFile[] = []
  for (const one of attachments) {
    const blob = 'hash' in one ? one : await keep(one, files)
    await grant(owner, ghostKey, blob, sessionId)
    // A stored medium has no file name here, so it gets one from its address: a hash that begins
    // with 0123abcd9f, with .png, is called 0123abcd.png.
    const name = 'hash' in one ? `${one.hash.slice(0, 8)}${one.ext}` : one.name
    handed.push({ url: `${SERVED_MEDIA_PREFIX}${blob.hash}${blob.ext}`, name, mimeType: MEDIA_TYPES[blob.ext] ?? '' })
  }
  return handed
}

async function keep({ absPath, within, mimeType, name }: LocalFile, files: HandingDeps['files']): Promise<Blob> {
  const containWithin = within === undefined ? {} : { containWithin: within }
  const bytes = await readBoundedFileFollowLinks(absPath, MAX_ATTACHMENT_BYTES, containWithin)
  const blob = bytes && parseBlobUrl((await files.keep(bytes, mimeType)).url)
  return blob || Promise.reject(refuse('NOT_FOUND', `It could not be read: ${name}`))
}

/** Lets the plug-in read what the arguments name, wherever in them. */
export async function grantNamedMedia(
  ghostKey: string,
  args: unknown,
  sessionId: string | undefined,
  captureOwner: CaptureOwner,
): Promise<void> {
  const found = new Set<string>()
  // Six levels of arrays or objects are opened, the arguments themselves being the first; an
  // address held by the sixth is still found. At most 10,000 values are visited inside them.
  collectMarnuMediaUrls(args, found, 6, { left: 10_000 })
  const owner = found.size ? captureOwner() : undefined
  for (const url of found) {
    const blob = parseBlobUrl(url)
    if (blob && owner) await grant(owner, ghostKey, blob, sessionId)
  }
}

function collectMarnuMediaUrls(value: unknown, found: Set<string>, depth: number, budget: { left: number }): void {
  if (typeof value === 'string') {
    if (value.startsWith('marnu-media://')) found.add(value)
    return
  }
  if (depth <= 0) return
  for (const child of Array.isArray(value) ? value : isRecord(value) ? Object.values(value) : []) {
    // One counter is shared by the whole walk, so many small branches use it up just as one long
    // list does.
    if (budget.left <= 0) return
    budget.left--
    collectMarnuMediaUrls(child, found, depth - 1, budget)
  }
}

const KIND = 'ghost-tool-grant'

async function grant({ db }: OwnerWork, ghostKey: string, { hash }: Blob, sessionId: string | undefined) {
  // A plug-in has one row per medium. Granting it again inserts nothing, so the row keeps its
  // first time and session.
  const { changes } = await db.exec(
    `INSERT INTO media_refs (id, hash, ref_kind, ref_id, origin_session_id, created_at)
     SELECT ?, ?, '${KIND}', ?, ?, ?
     WHERE NOT EXISTS (SELECT 1 FROM media_refs WHERE hash = ? AND ref_kind = '${KIND}' AND ref_id = ?)`,
    [randomUUID(), hash, ghostKey, sessionId ?? null, Date.now(), hash, ghostKey],
  )
  if (!changes) return
  // LIMIT -1 is SQLite's form of no limit, so all rows after the newest 500 go: with 501, the
  // oldest one. Grants of other plug-ins and rows of another kind stay.
  await db.exec(
    `DELETE FROM media_refs WHERE id IN (SELECT id FROM media_refs WHERE ref_kind = '${KIND}' AND ref_id = ?
       ORDER BY created_at DESC LIMIT -1 OFFSET ${MAX_GRANTS})`,
    [ghostKey],
  )
}

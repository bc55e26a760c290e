import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isNetworkPath, isWithin, realPath } from '@marnu/host-files/places'
import { parseBlobUrl } from '@marnu/maker-shared/mediaAddress'
import { readOrderedMedia } from '@marnu/maker-shared/mediaResults'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { isReviewSensitiveCredentialPath } from '../../foundation/sensitivePaths'
import type { MediaFiles } from '../mediaStore'
import { fileNamed, readAnsweringSession, taskImageRoots } from './pictureFolders'

const MAX_FILES = 10
const MAX_BYTES = 50 * 1024 * 1024
const MAX_NAME_CHARS = 80

export interface SentFile {
  readonly absPath: string
  readonly name: string
}

export interface SentFiles {
  readonly files: readonly SentFile[]
  /** Names of what the answer names and does not go: it lies elsewhere, is missing, or there are too many. */
  readonly missing: readonly string[]
}

export interface SentFilesDeps {
  readonly files: Pick<MediaFiles, 'pathOf'>
  /** Keeps a copy until it is sent. */
  readonly stage: (name: string, bytes: Uint8Array) => Promise<{ readonly path: string }>
}

export interface AnswerToSend {
  readonly sessionId: string
  /** The message that is answered. */
  readonly clientId: string
  /** What the answer names, as it names it. */
  readonly places: readonly string[]
  /** Others read it, too: then it shows no keys. */
  readonly isPublic: boolean
}

/**
 * The pictures that were made for an answer, and the files that it names. An answer can name any file, and an agent can put
 * another one in its place: what leaves is a copy of what lay within the session's folders.
 */
export async function filesOfAnswer(
  { db }: OwnerWork,
  { files, stage }: SentFilesDeps,
  { sessionId, clientId, places, isPublic }: AnswerToSend,
): Promise<SentFiles> {
  const found = new Map<string, SentFile>()
  const missing = new Set<string>()
  const addBlob = (address: string, name?: string) => {
    const blob = parseBlobUrl(address)
    if (blob) found.set(address, { absPath: files.pathOf(blob), name: `${name || 'picture'}${blob.ext}` })
    return blob !== null
  }
  // What a tool has only looked at belongs to its call.
  const made = await db.query<{ content: string }>(
    `SELECT content FROM messages
     WHERE session_id = ? AND role = 'image' AND rewind_at IS NULL
       AND (tool_use_id IS NULL OR json_extract(content, '$.state') = 'done')
       AND created_at >= (SELECT created_at FROM messages WHERE session_id = ? AND client_id = ?)
     ORDER BY created_at, rowid LIMIT ?`,
    [sessionId, sessionId, clientId, MAX_FILES],
  )
  for (const { content } of made) {
    const ordered = readOrderedMedia(content)
    if (ordered?.state === 'done' && ordered.kind === 'image') addBlob(ordered.url, nameOf(ordered.name))
    else if (!ordered) addBlob(textOf(parseJsonRecord(content)?.url) ?? '')
  }
  const session = places.length ? await readAnsweringSession(db, sessionId) : undefined
  const roots = session ? await taskImageRoots(session) : []
  const addFile = async (place: string): Promise<boolean> => {
    const workingDir = session?.workingDir ?? ''
    const file = fileNamed(place, workingDir)
    if (!file || (isNetworkPath(file) && !isWithin(workingDir, file))) return false
    const name = path.basename(file)
    if (isPublic && [name, path.basename(realPath(file))].some(isReviewSensitiveCredentialPath)) return false
    const bytes = await readWithin(file, roots)
    if (bytes?.length) found.set(place, { absPath: (await stage(name, bytes)).path, name })
    return found.has(place)
  }
  for (const place of new Set(places)) {
    if (found.has(place)) continue
    if (found.size < MAX_FILES && (addBlob(place) || (await addFile(place)))) continue
    missing.add(/^data:/i.test(place) ? 'picture' : path.basename(place).slice(-MAX_NAME_CHARS))
  }
  return { files: [...found.values()], missing: [...missing] }
}

async function readWithin(file: string, roots: readonly string[]): Promise<Buffer | null> {
  for (const containWithin of roots) {
    // Missing, or outside of this folder.
    const bytes = await readBoundedFileFollowLinks(file, MAX_BYTES, { containWithin }).catch(() => null)
    if (bytes) return bytes
  }
  return null
}

/** What was asked for can be long, and hold anything. */
const nameOf = (text: string) =>
  text
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .slice(0, 40)

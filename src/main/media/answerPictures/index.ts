import path from 'node:path'
import { readBoundedFileFollowLinks } from '@marnu/host-files/boundedReads'
import { isNetworkPath, isWithin } from '@marnu/host-files/places'
import type { OwnerWork } from '../../foundation/ownerWork'
import { askThread } from '../../foundation/threads'
import { MAX_SHOWN_PICTURE_BYTES, PARSING_LIMIT_MS } from '../limits'
import type { MediaFiles } from '../mediaStore'
import { fileNamed, readAnsweringSession, taskImageRoots } from './pictureFolders'
import type { PictureReference } from './pictureReferences'

interface Answer {
  readonly id: string
  readonly clientId: string
  readonly content: string
}

/**
 * Agents write over their pictures, and clean up after themselves. What the answers to the latest message show is kept,
 * and the answers name the copies from then on. Answers the client ids of those that have changed.
 */
export async function keepAnswerPictures(
  { db }: OwnerWork,
  { files, workersDir }: { readonly files: Pick<MediaFiles, 'keep'>; readonly workersDir: string },
  sessionId: string,
): Promise<readonly string[]> {
  const answers = await db.query<Answer>(
    `SELECT id, client_id AS clientId, content FROM messages
     WHERE session_id = ? AND role = 'assistant' AND rewind_at IS NULL AND instr(content, '![') > 0 AND created_at >=
       (SELECT coalesce(max(created_at), 0) FROM messages WHERE session_id = ? AND role = 'user')`,
    [sessionId, sessionId],
  )
  if (!answers.length) return []
  const session = await readAnsweringSession(db, sessionId)
  const roots = session ? await taskImageRoots(session) : []
  if (!roots.length) return []
  const references = await askThread<readonly PictureReference[][]>(
    path.join(workersDir, 'pictureReferences.js'),
    answers.map(({ content }) => content),
    { limitMs: PARSING_LIMIT_MS },
  )
  const changed: string[] = []
  for (const [index, { id, clientId, content }] of answers.entries()) {
    const keep = (url: string) => keepNamed(url, session?.workingDir ?? '', roots, files)
    const text = await withKeptPictures(content, references[index] ?? [], keep)
    if (text === content) continue
    // Somebody may have changed the answer, or the session, meanwhile.
    const { changes } = await db.exec(
      `UPDATE messages SET content = ? WHERE id = ? AND content = ? AND EXISTS
         (SELECT 1 FROM sessions WHERE id = session_id AND status <> 'deleted' AND working_dir = ?)`,
      [text, id, content, session?.workingDir],
    )
    if (changes) changed.push(clientId)
  }
  return changed
}

async function withKeptPictures(
  text: string,
  references: readonly PictureReference[],
  keep: (url: string) => Promise<string | undefined>,
): Promise<string> {
  let result = text
  // From the end, so that the places before stay right.
  for (const reference of references.toReversed()) {
    const address = await keep(reference.url)
    if (address)
      result = result.slice(0, reference.start) + toMarkdown(reference, address) + result.slice(reference.end)
  }
  return result
}

const toMarkdown = ({ alt, title }: PictureReference, address: string) =>
  `![${alt.replace(/[\\[\]]/g, '\\$&')}](${address}${title ? ` "${title.replace(/["\\]/g, '\\$&')}"` : ''})`

/** The address of the copy, or undefined when it names no picture that may be kept. */
async function keepNamed(
  url: string,
  workingDir: string,
  roots: readonly string[],
  files: Pick<MediaFiles, 'keep'>,
): Promise<string | undefined> {
  const file = fileNamed(url, workingDir)
  // To open one on a stranger's server would send the user's login there.
  if (!file || (isNetworkPath(file) && !isWithin(workingDir, file))) return undefined
  for (const containWithin of roots) {
    try {
      const bytes = await readBoundedFileFollowLinks(file, MAX_SHOWN_PICTURE_BYTES, { containWithin })
      if (bytes) return (await files.keep(bytes, '')).url
    } catch {
      // Missing, being written, or of a kind that the store doesn't take: the answer goes on naming the file.
    }
  }
  return undefined
}

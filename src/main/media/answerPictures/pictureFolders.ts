import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { pathOfFileAddress } from '@marnu/maker-shared/fileAddress'
import type { DbClient } from '../../localDb'

export interface AnsweringSession {
  readonly agentKind: string
  readonly workingDir: string | null
  readonly sdkSessionId: string | null
  readonly remoteHostId: string | null
}

export const readAnsweringSession = (db: DbClient, sessionId: string): Promise<AnsweringSession | undefined> =>
  db.queryOne(
    `SELECT agent_kind AS agentKind, working_dir AS workingDir, sdk_session_id AS sdkSessionId,
       remote_host_id AS remoteHostId
     FROM sessions WHERE id = ? AND status <> 'deleted'`,
    [sessionId],
  )

/** Longer ones are shortened in a way of Claude Code's own. */
const MAX_NAMED_LENGTH = 200

/** Where Claude Code lets its agent put what is in nobody's project; null for other agents. */
export function claudeScratchpadPath(
  { agentKind, workingDir, sdkSessionId }: AnsweringSession,
  tempBase = os.tmpdir(),
  uid = process.getuid?.() ?? 0,
): string | null {
  if (agentKind !== 'cc' || !workingDir || workingDir.length > MAX_NAMED_LENGTH) return null
  if (!sdkSessionId || !/^[\da-f-]{36}$/i.test(sdkSessionId)) return null
  return path.join(tempBase, `claude-${uid}`, workingDir.replace(/[^a-z\d]/gi, '-'), sdkSessionId, 'scratchpad')
}

/** The folders from which the pictures of an answer may come: an answer can name any file. */
export async function taskImageRoots(session: AnsweringSession): Promise<readonly string[]> {
  if (session.remoteHostId || !session.workingDir) return []
  const realPath = (folder: string) => fs.realpath(folder).catch(() => null) // it isn't there
  const scratchpad = claudeScratchpadPath(session)
  const realScratchpad = scratchpad && (await realPath(scratchpad))
  // A link below the folder for temporary files could lead anywhere.
  const expected = scratchpad && path.join(await fs.realpath(os.tmpdir()), path.relative(os.tmpdir(), scratchpad))
  const own = realScratchpad === expected ? realScratchpad : null
  return [await realPath(session.workingDir), own].filter((folder) => folder !== null)
}

/** What an answer means by an address. Undefined for what lies elsewhere than on this computer. */
export function fileNamed(url: string, workingDir: string): string | undefined {
  try {
    if (/^file:/i.test(url)) return fileURLToPath(url)
    const named = pathOfFileAddress(url)
    if (named) return named
    if (/^[a-z][a-z\d+.-]+:/i.test(url)) return undefined
    const [place = ''] = url.split(/[?#]/, 1)
    return path.resolve(workingDir, decodeURIComponent(place))
  } catch {
    return undefined // no address at all
  }
}

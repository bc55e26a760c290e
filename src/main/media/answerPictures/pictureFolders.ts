import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'

export interface AnsweringSession {
  readonly agentKind: string
  readonly workingDir: string | null
  readonly sdkSessionId: string | null
  readonly remoteHostId: string | null
}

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

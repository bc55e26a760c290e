/*
 * Changes the two lists of folders that a session's agent may use beside its own. Both changes
 * check the given list, read the stored one, and end in the same step, which tells a running
 * agent, writes the row and pushes a patch, in that order. The writable list also needs a grant
 * for what is new in it, and the grant is handed back when the change fails.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJson } from '@marnu/maker-shared/records'
import type { LiveSession, SessionHost } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Caller } from '../../foundation/router'
import { changeLiveAgent } from './changeLiveAgent'
import { readDirectories } from './createSession'
import type { WritableDirectoryGrants } from './writableDirectoryGrants'

interface DirectoryChange {
  readonly owner: OwnerWork
  readonly host: SessionHost | undefined
  readonly grants: WritableDirectoryGrants
  readonly caller: Caller
  readonly sessionId: string
}

/** The folders that an agent may read beside its own. The answer is what is stored. */
export async function setExtraDirs(change: DirectoryChange, value: unknown): Promise<readonly string[]> {
  const directories = readDirectories(value, 'directories')
  // Read only for its check: a session that is missing or deleted ends here with NOT_FOUND, before
  // the agent or the row is touched.
  await readStored(change, 'extra_dirs')
  return apply(change, 'extra_dirs', directories, (live) => live.setExtraDirs(directories))
}

/** The folders that it may write in. Only a pick in the system's dialog adds one. */
export async function setWritableDirs(change: DirectoryChange, value: unknown): Promise<readonly string[]> {
  const { grants, caller, sessionId } = change
  const directories = readDirectories(value, 'directories')
  const before = new Set(await readStored(change, 'writable_dirs'))
  // With [a] stored and [a, b] asked for, only b needs a grant. A shorter list adds nothing, so a
  // device may take folders away.
  const added = directories.filter((directory) => !before.has(directory))
  if (added.length && caller.kind !== 'window') {
    throwIpcError('PERMISSION_DENIED', 'folders are picked on the computer itself')
  }
  const giveBack = caller.kind === 'window' ? await grants.consume(caller.window.id, sessionId, added) : () => {}
  try {
    return await apply(change, 'writable_dirs', directories, (live) => live.setWritableDirs(directories))
  } catch (error) {
    giveBack()
    throw error
  }
}

type Column = 'extra_dirs' | 'writable_dirs'

async function readStored({ owner, sessionId }: DirectoryChange, column: Column): Promise<readonly string[]> {
  // A placeholder can't stand for a column name, so the name is put into the text. Its type allows
  // two fixed names only.
  const sql = `SELECT ${column} AS directories FROM sessions WHERE id = ? AND status <> 'deleted'`
  const row = await owner.db.queryOne<{ directories: string | null }>(sql, [sessionId])
  if (!row) throwIpcError('NOT_FOUND', 'Session 不存在')
  const stored = parseJson(row.directories ?? '[]')
  return Array.isArray(stored) ? stored : []
}

/** In the live agent first, so that a refused change is not stored either. */
async function apply(
  { owner, host, sessionId }: DirectoryChange,
  column: Column,
  directories: readonly string[],
  change: (live: LiveSession) => Promise<void>,
): Promise<readonly string[]> {
  const live = await host?.findUsableSession(sessionId)
  // Without a host or a usable session nobody has to be told, and the change is just stored and
  // pushed.
  const told = host && live ? await changeLiveAgent(host, live, () => change(live)) : 'ended'
  await owner.db.exec(`UPDATE sessions SET ${column} = ? WHERE id = ?`, [JSON.stringify(directories), sessionId])
  const patch = column === 'extra_dirs' ? { extraDirs: directories } : { writableDirs: directories }
  owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch })
  // Comes after the UPDATE, so that a refresh that reads the row finds the new list.
  if (told === 'restart') await host?.refreshWhenResting(sessionId)
  return directories
}

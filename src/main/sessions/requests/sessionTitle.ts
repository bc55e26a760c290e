/*
 * Writes a session's title, either as the user's own choice or as an automatic replacement. Both
 * ways normalise the text first and push the patch after the update, but an empty title is an
 * error for the user and a plain false for the automatic one.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import { MAX_TITLE_CHARS } from '../limits'
import { requireSession } from './sessionSettings'

const { onPatched } = sessionChannels.localDb.sessionsPush

export async function renameSession(owner: OwnerWork, sessionId: string, value: unknown): Promise<SessionRow> {
  const title = cleanTitle(requireString(value, 'title'))
  if (!title) throwIpcError('INVALID_PARAMS', 'title must not be empty')
  await owner.db.exec('UPDATE sessions SET title = ? WHERE id = ?', [title, sessionId])
  // An UPDATE for an unknown id changes no row without failing. This read throws then, before
  // anything is pushed.
  const session = await requireSession(owner, sessionId)
  owner.push(onPatched, { sessionId, patch: { title } })
  return session
}

/** Only in the place of the title that is expected there: what the user chose meanwhile stays. */
export async function replaceAutoTitle(
  owner: OwnerWork,
  sessionId: string,
  newTitle: string,
  expectedTitle: string,
): Promise<boolean> {
  const title = cleanTitle(newTitle)
  if (!title) return false
  // Comparing inside the UPDATE leaves no gap between check and write. No match means no push and
  // false.
  const { changes } = await owner.db.exec('UPDATE sessions SET title = ? WHERE id = ? AND title = ?', [
    title,
    sessionId,
    expectedTitle,
  ])
  if (changes) owner.push(onPatched, { sessionId, patch: { title } })
  return changes > 0
}

function cleanTitle(title: string): string {
  // "  Fix\n the   bug " becomes "Fix the bug"; whitespace alone becomes empty, which both callers
  // turn away.
  return title.replace(/\s+/g, ' ').trim().slice(0, MAX_TITLE_CHARS)
}

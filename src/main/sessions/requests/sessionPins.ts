/*
 * Sets or clears the time of a pin and tells the listeners.
 */
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { OwnerWork } from '../../foundation/ownerWork'
import { requireSession } from './sessionSettings'

/** Pinned sessions stand above the others, the latest pin first. */
export async function pinSession(owner: OwnerWork, sessionId: string, isPinned: boolean): Promise<SessionRow> {
  await owner.db.exec('UPDATE sessions SET pinned_at = ? WHERE id = ?', [isPinned ? Date.now() : null, sessionId])
  // Read back after the UPDATE, so that patch and answer carry the stored time. For an id without
  // a row the UPDATE changes nothing.
  const session = await requireSession(owner, sessionId)
  const { pinnedAt } = session
  owner.push(sessionChannels.localDb.sessionsPush.onPatched, { sessionId, patch: { pinnedAt } })
  return session
}

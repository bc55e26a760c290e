/*
 * Loads and saves the waiting inputs of one session as a single JSON list in one database row.
 * Saving replaces the whole list, and an empty one removes the row, which loading reads as an
 * empty queue again. Loading checks each entry by itself, so a malformed one doesn't cost the
 * others.
 */
import { readAuthority } from '@marnu/maker-shared/authority'
import { parseJson } from '@marnu/maker-shared/records'
import type { StoredQueue, StoredQueuedInput } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { repeatAfterLoss } from '../../localDb'

/** The inputs of a session that wait, as the owner's database holds them. */
export function openStoredQueue(owner: OwnerWork, sessionId: string, logger: Logger): StoredQueue {
  return {
    isCurrent: owner.isCurrent,
    async load() {
      const sql = 'SELECT payload FROM agent_input_queue_snapshots WHERE session_id = ?'
      const row = await owner.db.queryOne<{ payload: string }>(sql, [sessionId])
      if (!row) return []
      const stored = readList<unknown>(row.payload)
      const inputs = stored.filter(isRestorableInput)
      // A payload that is no list reads as empty, so the counts are 0 and 0 and show no loss; the
      // test of the first character makes sure that it is logged too.
      if (inputs.length < stored.length || !row.payload.startsWith('[')) {
        const dropped = stored.length - inputs.length
        logger.warn('dropped malformed rows from queue snapshot', { sessionId, kept: inputs.length, dropped })
      }
      return inputs.map((input) => ({ ...input, authority: readAuthority(input) }))
    },
    async save(inputsJson) {
      // The comparison is with the exact text '[]'; an empty list written with a space inside
      // would be stored as a row.
      await repeatAfterLoss(() =>
        inputsJson === '[]'
          ? owner.db.exec('DELETE FROM agent_input_queue_snapshots WHERE session_id = ?', [sessionId])
          : owner.db.exec(
              `INSERT INTO agent_input_queue_snapshots (session_id, payload) VALUES (?, ?)
               ON CONFLICT (session_id) DO UPDATE SET payload = excluded.payload`,
              [sessionId, inputsJson],
            ),
      )
    },
  }
}

/** A stored list; one that can't be read counts as empty. */
export function readList<T = string>(json: string | null): T[] {
  // Only the list itself is checked here; T is the caller's word for what it holds.
  const value = parseJson(json ?? '[]')
  return Array.isArray(value) ? value : []
}

function isRestorableInput(value: unknown): value is StoredQueuedInput {
  if (typeof value !== 'object' || value === null) return false
  const { clientId, text, persistedContent, chatMessage, createOpts } = value as Record<string, unknown>
  const hasTexts = [clientId, text, persistedContent].every((part) => typeof part === 'string')
  // typeof null is 'object' as well, hence the two further tests.
  return hasTexts && typeof chatMessage === 'object' && typeof createOpts === 'object' && !!chatMessage && !!createOpts
}

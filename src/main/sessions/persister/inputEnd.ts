/*
 * Turns the stored end of an input's turn into the answer that the engine expects, or null if none
 * is found.
 */
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { InputRecords } from '../../engine'
import type { DbClient } from '../../localDb'

/** How the turn of an input has ended, as its conversation tells. */
export async function readInputEnd(
  db: DbClient,
  sessionId: string,
  clientId: string,
): ReturnType<InputRecords['readInputEnd']> {
  const stored = await db.tx('message.readTurnEnd', { sessionId, clientId })
  if (!stored) return null
  const { kind, isLast, error } = stored
  const { message, reason } = parseJsonRecord(error ?? undefined) ?? {}
  // Values that are not strings leave their key out altogether, instead of setting it to
  // undefined.
  const failure = { ...(typeof message === 'string' && { message }), ...(typeof reason === 'string' && { reason }) }
  return { kind, isLast, wasTaken: true, ...failure }
}

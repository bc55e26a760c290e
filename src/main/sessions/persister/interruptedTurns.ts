import { sessionChannels } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { InterruptedTurn } from '../types'
import { turnErrorContent } from './turnErrors'

/** Pages have a text of their own for the reason. */
const INTERRUPTED_TURN = turnErrorContent({
  message: 'The app was closed before this turn had finished.',
  reason: 'app-exit',
})

/** Ends what an earlier run of the app left open, with a line in each transcript. */
export async function reportInterruptedTurns(
  { db, push }: OwnerWork,
  startedBefore: number,
): Promise<readonly InterruptedTurn[]> {
  const args = { startedBefore, content: INTERRUPTED_TURN }
  const ended = await db.tx<readonly (InterruptedTurn & { at: number })[]>('session.reportInterrupted', args)
  const { onPatched } = sessionChannels.localDb.sessionsPush
  for (const { sessionId, at } of ended) {
    push(onPatched, { sessionId, patch: { turnEndedAt: new Date(at).toISOString() } })
  }
  return ended.map(({ sessionId, startedAt }) => ({ sessionId, startedAt }))
}

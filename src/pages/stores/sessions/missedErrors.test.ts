/*
 * Runs `loadPendingSessionAlerts` through three lives of a page that share `kept`, the ids already
 * told of. In each life the `heard` errors arrive before the host's `pending` ones are handled,
 * and `live` answers with the sessions reported as missed.
 */
import type { ErrorTail } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import type { SessionBridge } from '../../host'
import { loadPendingSessionAlerts } from './missedErrors'

test('an error is reported once, and not at all when a page has seen it happen', async () => {
  let kept: readonly string[] = []
  const told = { subscribe: () => () => {}, getSnapshot: () => kept, set: (ids: readonly string[]) => (kept = ids) }
  const missed: string[] = []

  /** One life of the page. Some errors are heard while the host still looks for the others. */
  const live = async (pending: readonly string[], heard: readonly string[]) => {
    let hear = (_clientId: string) => {}
    const tails: ErrorTail[] = pending.map((clientId) => ({ sessionId: `session of ${clientId}`, clientId }))
    // `listenToSessions` calls its listener at once, so `hear` is the real one before the first
    // error is sent.
    const onCreated: SessionBridge['localDb']['messages']['onCreated'] = (listener) => {
      hear = (clientId) => listener({ sessionId: '', message: { clientId, role: 'error' } as never })
      return () => {}
    }
    const stop = loadPendingSessionAlerts({
      errorTailPending: async () => tails,
      listenToSessions: (listen) => listen({ localDb: { messages: { onCreated } } } as unknown as SessionBridge),
      told,
      onMissed: (sessionId) => missed.push(sessionId),
      warn: (_, failure) => expect.unreachable(String(failure)),
    })
    for (const clientId of heard) hear(clientId)
    // The pending errors are handled in a microtask, which runs before this timer. Stopping
    // earlier would suppress every report.
    await new Promise((resolve) => setTimeout(resolve))
    stop()
    // Empties the list as it answers, so the next life starts with none.
    return missed.splice(0)
  }

  expect(await live(['crash'], ['live'])).toEqual(['session of crash'])
  expect(await live(['crash', 'live', 'while away'], [])).toEqual(['session of while away'])
  expect(await live(['crash'], [])).toEqual([])
  // The last life replaced the ids with its own tails, so `live` and `while away` are gone.
  expect(kept).toEqual(['crash'])
})

/*
 * Drives `AgentTurns` on fake timers to check when a silent model ends the turn. An open question
 * holds that end off; once it is answered, silence counts again.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { PendingInteractions } from './pendingInteractions'
import { ProcessLink } from './processLink'
import { AgentTurns } from './turns'

const MINUTE = 60_000

it('a turn ends when its model is silent for too long, and not while the user thinks', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const log = createLogger('test')
  const interactions = new PendingInteractions({ log, onDismissed: () => {} })
  const ended: unknown[] = []
  const turns = new AgentTurns<string>({
    sessionId: 's',
    log,
    // Keeps errors only, so the status sent by `begin` does not show up in `ended`.
    emit: (type, data) => void (type === 'error' && ended.push(data)),
    link: new ProcessLink(async () => {
      // No message is sent, so nothing connects.
      throw new Error('no process is needed')
    }),
    interactions,
    work: { hasOpenTools: false, finish: () => {} },
    hasBackgroundWork: () => false,
    toMessage: async () => '',
    syncSettings: async () => {},
    requireOpen: () => {},
    dropProcess: async () => {},
  })
  let answer = () => {}
  interactions.setResolver(
    () =>
      new Promise((resolve) => {
        answer = () => resolve({ kind: 'ask_user_question', answers: {} })
      }),
  )
  turns.begin()
  turns.awaitModel()
  const asked = interactions.ask({ kind: 'ask_user_question', requestId: 'r', questions: [] })
  // Well past the limit of 15 minutes: each time it runs out, the open question starts the wait
  // anew.
  await vi.advanceTimersByTimeAsync(50 * MINUTE)
  expect(ended).toEqual([])
  answer()
  await asked
  // Long enough for a whole wait of 15 minutes, wherever the running one stood when the answer
  // came.
  await vi.advanceTimersByTimeAsync(20 * MINUTE)
  expect(ended).toMatchObject([{ reason: 'upstream_idle' }])
})

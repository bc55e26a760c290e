/*
 * Checks that userTurnUsage adds up the parts of a turn that was resumed by itself, and nothing
 * from the turn before.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { userTurnUsage } from './userTurnUsage'

const message = (role: string, agentMeta: object): SessionMessage => ({
  clientId: crypto.randomUUID(),
  role,
  content: '',
  createdAt: '2026-01-01T00:00:00Z',
  agentMeta: { ...agentMeta },
})
const answer = (amount: number, turnDurationMs: number) => {
  const money = { amount, currency: 'USD', approximate: false, kind: 'actual-cost' }
  return message('assistant', {
    turnUsageDetails: { inputTokens: 10, turnDurationMs, model: 'm', perModelCost: [{ model: 'm', money }] },
  })
}

test('a turn that went on by itself costs the user what all its parts took', () => {
  const last = answer(0.05, 2000)
  const messages = [
    answer(7, 1),
    message('user', {}),
    answer(0.1, 3000),
    message('user', { autoResume: true }),
    last,
    message('user', {}),
  ]
  // Going back from last, the walk passes the autoResume message, takes the 3000 ms part and ends
  // at the plain user message: 2000 + 3000 = 5000. The answer of 7 stays out.
  const usage = userTurnUsage(messages, last)
  expect(usage).toMatchObject({ inputTokens: 20, turnDurationMs: 5000, models: ['m'] })
  // Rounded, because 0.1 + 0.05 is not exactly 0.15 in floating point.
  expect(usage?.perModelCost?.map(({ money }) => money.amount.toFixed(2))).toEqual(['0.15'])
})

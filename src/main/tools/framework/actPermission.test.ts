/*
 * Tries the permission to act against a faked database, user and reviewer. `open` builds one from
 * a mode, a planning flag, a trust and a verdict, and hands out the spies with it, so that a test
 * can count the questions. One test follows what is remembered between acts, the other goes
 * through the modes.
 */
import { expect, test, vi } from 'vitest'
import { createActPermission } from './actPermission'

const caller = { sessionId: 's', agentKind: 'claude-code', workingDir: '/work' } as const

/** Who decides, and in whose turn. */
function open({ mode = 'ask', planning = 0, trust = 'own', verdict = 'ask' }) {
  // The user allows and keeps a rule as well; the first test needs this to count as "always".
  const ask = vi.fn(async () => ({ kind: 'permission', behavior: 'allow', permissionUpdates: [{}] }))
  const review = vi.fn(async () => ({ verdict, ground: 'rule', reason: 'why' }))
  const askToAct = createActPermission({
    consent: {
      captureOwner: () => ({ db: { queryOne: async () => ({ mode, planning }) } }),
      questions: { ask, dismiss: vi.fn() },
      rightsOf: () => ({ trust }),
    } as never,
    ...{ review: review as never, note: vi.fn(), deeds: ['touch', 'start'] },
  })
  const act = (...deeds: ('touch' | 'start')[]) =>
    askToAct(caller, { deeds, input: { at: 1 } }, new AbortController().signal)
  return { act, ask, review }
}

test('what the user always allows is asked once in his own turns, and each time in those of others', async () => {
  const own = open({})
  // The third act also wants `start`, which isn't granted yet, so a second question comes, named
  // after the deed that goes furthest.
  expect([await own.act('touch'), await own.act('touch'), await own.act('touch', 'start')]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  expect(own.ask.mock.calls).toMatchObject([
    ['s', { toolName: 'touch' }],
    ['s', { toolName: 'start' }],
  ])
  const other = open({ trust: 'other' })
  await other.act('touch')
  await other.act('touch')
  expect(other.ask).toHaveBeenCalledTimes(2)
})

// Rights, expected refusal, number of questions. Planning wins even over a mode that asks nobody.
test.each([
  [{ mode: 'bypassPermissions' }, undefined, 0],
  [{ mode: 'bypassPermissions', planning: 1 }, 'While a plan is made, things are only looked at.', 0],
  [{ mode: 'auto', verdict: 'allow' }, undefined, 0],
  [{ mode: 'auto', verdict: 'deny' }, 'why', 0],
  [{ mode: 'auto' }, undefined, 1],
])('with %j an act is answered with %s', async (rights, refusal, questions) => {
  const { act, ask } = open(rights)
  expect(await act('touch')).toBe(refusal)
  expect(ask).toHaveBeenCalledTimes(questions)
})

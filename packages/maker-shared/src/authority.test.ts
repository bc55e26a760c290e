/*
 * Checks how rights shrink as they pass from a turn to what it causes, and how they are read back
 * from storage. Trust and reach are narrowed separately, each to the lesser value, while isUnasked
 * stays once either side has it.
 */
import { expect, test } from 'vitest'
import { authorityOf, mayJoin, narrowest, passOn, readAuthority, relayAuthority } from './authority'

test('what a turn brings about has never more than that turn', () => {
  const asking = { trust: 'own', reach: 'ask' } as const
  expect(passOn('agent', asking)).toEqual({ speaker: 'agent', trust: 'own', reach: 'ask', isUnasked: true })
  expect(passOn('app', authorityOf('visitor'))).toEqual({
    speaker: 'app',
    trust: 'others',
    reach: 'words',
    isUnasked: true,
  })
  expect(passOn('app', authorityOf('user'))).toEqual({ speaker: 'app', trust: 'own', reach: 'bypassPermissions' })
  // What goes on for an agent is no more asked for than what that agent wanted.
  expect(passOn('app', passOn('agent', authorityOf('user')))).toMatchObject({ isUnasked: true })
  expect(passOn('plugin', authorityOf('user'))).toMatchObject({ trust: 'others', reach: 'auto', isUnasked: true })
  expect(passOn('plugin', asking)).toMatchObject({ trust: 'others', reach: 'ask' })
  // The result can match neither input: trust comes from the first, reach from the second.
  expect(narrowest({ trust: 'away', reach: 'auto' }, { trust: 'own', reach: 'acceptEdits' })).toEqual({
    trust: 'away',
    reach: 'acceptEdits',
  })
})

test('what the relay asks for counts only where it is less than what was chosen at the app', () => {
  // The relay's own limit is acceptEdits, so even bypassPermissions chosen at the app yields no
  // more than that.
  const reaches = [
    relayAuthority('acceptEdits'),
    relayAuthority('acceptEdits', 'bypassPermissions'),
    relayAuthority('acceptEdits', 'ask'),
    relayAuthority('ask', 'acceptEdits'),
    relayAuthority('bypassPermissions'),
  ].map(({ reach }) => reach)
  expect(reaches).toEqual(['acceptEdits', 'acceptEdits', 'ask', 'ask', 'acceptEdits'])
})

test('whoever may do less than a turn stays out of it', () => {
  const turn = (reach: 'ask' | 'auto') => ({ trust: 'own', reach }) as const
  // Joining must leave the turn's trust and reach unchanged. The second case passes although the
  // agent's message is unasked, since that flag isn't compared; the last fails on trust alone.
  expect([
    mayJoin(turn('ask'), turn('auto')),
    mayJoin(turn('ask'), passOn('agent', turn('ask'))),
    mayJoin(turn('auto'), turn('ask')),
    mayJoin(turn('ask'), { trust: 'others', reach: 'ask' }),
  ]).toEqual([true, true, false, false])
})

// Without a stored authority the origin decides, and a missing origin counts as the desktop, hence
// the user. An authority that is present but unreadable gives a visitor and never falls back to
// the origin.
test.each([
  ['a message of the user', {}, 'user', 'bypassPermissions'],
  ['one of another session', { origin: { kind: 'session' } }, 'agent', 'ask'],
  ['one of a team', { origin: { kind: 'orca' } }, 'agent', 'ask'],
  ['a scheduled run', { origin: { kind: 'scheduler' } }, 'app', 'bypassPermissions'],
  ['a turn that goes on', { autoResume: true }, 'app', 'bypassPermissions'],
  ['what nobody knows', { origin: { kind: 'telegram' } }, 'visitor', 'words'],
  ['no metadata at all', null, 'user', 'bypassPermissions'],
  ['a claim that makes no sense', { authority: { speaker: 'king', trust: 'own', reach: 'auto' } }, 'visitor', 'words'],
])('of earlier versions: %s', (_, stored, speaker, reach) => {
  expect(readAuthority(stored)).toMatchObject({ speaker, reach })
})

test('what was stored comes back', () => {
  const authority = passOn('agent', { trust: 'own', reach: 'acceptEdits' })
  // The desktop origin would give the user's rights, so this also shows that a stored authority
  // comes first.
  expect(readAuthority(JSON.parse(JSON.stringify({ authority, origin: { kind: 'desktop' } })))).toEqual(authority)
})

import { expect, test } from 'vitest'
import { authorityOf, narrowest, passOn, readAuthority } from './authority'

test('what a turn brings about has never more than that turn', () => {
  const asking = { trust: 'own', reach: 'ask' } as const
  expect(passOn('agent', asking)).toEqual({ speaker: 'agent', trust: 'own', reach: 'ask' })
  expect(passOn('app', authorityOf('visitor'))).toEqual({ speaker: 'app', trust: 'others', reach: 'words' })
  expect(narrowest({ trust: 'away', reach: 'auto' }, { trust: 'own', reach: 'acceptEdits' })).toEqual({
    trust: 'away',
    reach: 'acceptEdits',
  })
})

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
  expect(readAuthority(JSON.parse(JSON.stringify({ authority, origin: { kind: 'desktop' } })))).toEqual(authority)
})

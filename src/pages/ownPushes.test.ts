/*
 * Wraps a small fake bridge and then calls the listeners that reached its inner `onChanged`, so
 * the filter between them and the test's own listener is what gets checked. A push with no stamp
 * passes, and a stamped one has to match the session at the time of the push. That is why one
 * subscription answers differently after `appSession.begin`.
 */
import { expect, test } from 'vitest'
import { ownPushesOf } from './ownPushes'
import { appSession } from './stores/appSession'

test('a page hears nothing of another owner, whatever it listens to, and all that belongs to nobody', () => {
  type Told = (payload: string, stamp?: object) => void
  const listeners: Told[] = []
  const onChanged = (listener: Told) => listeners.push(listener)
  const bridge = { version: '1', only: () => 'asked', maker: { usage: { onChanged } } }
  const own = ownPushesOf(bridge)
  expect([own.version, own.only()]).toEqual(['1', 'asked'])
  const heard: string[] = []
  own.maker.usage.onChanged((payload) => heard.push(payload))
  for (const tell of listeners) {
    tell('of nobody')
    tell('own', { dataOwnerId: 'local', ownerGeneration: 1 })
    tell('of somebody else', { dataOwnerId: 'ada', ownerGeneration: 1 })
    tell('of a time without an owner', { dataOwnerId: null, ownerGeneration: 1 })
  }
  expect(heard).toEqual(['of nobody', 'own'])

  // The owner has come back since.
  appSession.begin({ dataOwnerId: 'local', ownerGeneration: 3 })
  for (const tell of listeners) {
    tell('of his last stay', { dataOwnerId: 'local', ownerGeneration: 1 })
    tell('of this one', { dataOwnerId: 'local', ownerGeneration: 3 })
  }
  // The first two entries are from the round before, so `slice(2)` leaves what this round added.
  expect(heard.slice(2)).toEqual(['of this one'])
})

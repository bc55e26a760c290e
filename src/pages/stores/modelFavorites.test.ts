/*
 * Exercises the pure functions on favourites: the cleaning of stored data with the handing out of
 * uids, then adding and removing by toggle.
 */
import { expect, test, vi } from 'vitest'

vi.hoisted(() => {
  const target = { addEventListener: () => {} }
  Object.assign(globalThis, { window: { ...target, hostBridge: {} }, localStorage: { getItem: () => null } })
})
const { normalizeFavoritesState, toggleFavorite } = await import('./modelFavorites')

const opus = { providerId: 'anthropic', modelId: 'opus', agent: 'cc', effort: 'high' } as const

test('damaged entries go, and uids stay unique for good', () => {
  const stored = {
    uidSeq: 'x',
    items: [{ ...opus, uid: 'fav-7' }, { ...opus, uid: 'fav-7', effort: 'low' }, { ...opus, providerId: '*' }, null],
  }
  const state = normalizeFavoritesState(stored)
  // The unreadable uidSeq counts as 1, but fav-7 is in use, so the next number is 8. The second
  // entry repeats a uid and gets fav-8, which leaves 9 for the toggle below.
  expect(state.items.map(({ uid, effort }) => [uid, effort])).toEqual([
    ['fav-7', 'high'],
    ['fav-8', 'low'],
  ])
  expect(toggleFavorite(state, { ...opus, fast: true }).items.at(-1)?.uid).toBe('fav-9')
  expect(normalizeFavoritesState('nonsense')).toEqual({ uidSeq: 1, items: [] })
})

test('a star belongs to one combination, and a second click takes it back', () => {
  const one = toggleFavorite(normalizeFavoritesState(undefined), opus)
  const two = toggleFavorite(one, { ...opus, effort: 'low' })
  expect(two.items).toHaveLength(2)
  expect(toggleFavorite(two, { ...opus, effort: 'low' }).items).toEqual(one.items)
})

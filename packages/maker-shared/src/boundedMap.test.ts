/*
 * Puts both maps through the same calls, past their limit of two.
 */
import { expect, it } from 'vitest'
import { BoundedMap, LruMap } from './boundedMap'

it.each([
  ['what was set first', new BoundedMap<string, number>(2), ['b', 'c']],
  ['what was used least recently', new LruMap<string, number>(2), ['a', 'c']],
])('forgets %s', (_, map, left) => {
  map.set('b', 1).set('a', 1).set('b', 2)
  // Only LruMap moves "a" behind "b" here, so "c" then pushes out "b".
  map.get('a')
  map.set('c', 1)
  expect([...map.keys()]).toEqual(left)
})

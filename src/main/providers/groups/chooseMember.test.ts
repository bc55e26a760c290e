/*
 * Runs one table of cases through chooseMember, covering its four strategies. Each row names the
 * settings that matter to it, and the test fills in the rest.
 */
import type { ProviderGroup } from '@marnu/maker-shared/channels/providers'
import { expect, test } from 'vitest'
import { chooseMember } from './chooseMember'

const order = ['a', 'b', 'c']
const member = (providerId: string, sessions = 0, usedPercent?: number) => ({ providerId, sessions, usedPercent })
const all = order.map((id) => member(id))

/**
 * Columns are title, strategy, overrides, members that are ready, and expected id.
 */
const cases: readonly [
  string,
  ProviderGroup['strategy'],
  Partial<Parameters<typeof chooseMember>[1]>,
  typeof all,
  string,
][] = [
  ['the first that can', 'order', { last: 'a' }, all.slice(1), 'b'],
  ['the next one', 'round', { last: 'a' }, all, 'b'],
  ['from the start again after the last one', 'round', { last: 'c' }, all, 'a'],
  ['past one whose limit is reached', 'round', { last: 'a' }, [member('a'), member('c')], 'c'],
  ['a tenth of the sessions for the first …', 'weight', { random: () => 0.09 }, all, 'a'],
  ['… eight tenths for the second …', 'weight', { random: () => 0.1 }, all, 'b'],
  ['… and the rest for the third', 'weight', { random: () => 0.9 }, all, 'c'],
  ['whoever has no work', 'least', {}, [member('a', 2, 10), member('b', 1, 90), member('c', 1)], 'b'],
  ['what is paid for already', 'least', {}, [member('a'), member('b', 0, 60), member('c', 0, 30)], 'c'],
]

test.each(cases)('%s (%s)', (_, strategy, choice, ready, expected) => {
  // Only b has a weight, so a and c count 1 each and the total is 10. A random 0.1 gives 1, which
  // a brings to exactly 0, not below it, so b is chosen.
  const group = { strategy, weights: { b: 8 } }
  const chosen = chooseMember(ready, { group, last: undefined, order, random: () => 0, ...choice })
  expect(chosen?.providerId).toBe(expected)
})

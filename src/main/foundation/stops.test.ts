/*
 * Checks the order of ending, the logging of a failure and the handling of latecomers.
 */
import { expect, test } from 'vitest'
import { createStops } from './stops'

test('one that fails keeps no other from ending, and what joins too late ends at once', () => {
  const ended: string[] = []
  const faults: unknown[] = []
  const stops = createStops({ error: (...about) => void faults.push(about) })
  stops.add(
    () => ended.push('first'),
    () => {
      throw new Error('no')
    },
    () => ended.push('last'),
  )
  stops.dispose()
  stops.add(() => ended.push('late'))
  // Finds nothing waiting, so no stop runs twice.
  stops.dispose()
  // The failing stop ran between these two.
  expect(ended).toEqual(['last', 'first', 'late'])
  expect(faults).toHaveLength(1)
})

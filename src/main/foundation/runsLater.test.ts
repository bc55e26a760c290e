import { expect, test } from 'vitest'
import { runsLater } from './runsLater'

test('a path that no system opens is not taken for harmless, nor looked at for long', () => {
  expect(runsLater(`${'/.git/'.repeat(50_000)}x.lock`)).toBe(true)
})

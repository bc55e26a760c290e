/*
 * Tries runsLater at its edges: a path beyond its length cap, and names with a line break below
 * folders whose whole content counts.
 */
import { expect, test } from 'vitest'
import { runsLater } from './runsLater'

test('a path that no system opens is not taken for harmless, nor looked at for long', () => {
  // 50,000 times six characters and "x.lock" make 300,006, far over the cap of 10,000, so the
  // answer comes before a pattern is tried.
  expect(runsLater(`${'/.git/'.repeat(50_000)}x.lock`)).toBe(true)
})

test('whatever a file in a folder of hooks is called, it runs later', () => {
  expect(runsLater('/work/.claude/hooks/a\nb')).toBe(true)
  expect(runsLater('/work/.codex/rules/a\nb')).toBe(true)
  // "hooksmith" only begins like "hooks": the pattern wants a slash or the end of the path right
  // after the folder's name.
  expect(runsLater('/work/.claude/hooksmith/a')).toBe(false)
})

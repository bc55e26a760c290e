/*
 * Checks the measured speed with a clock set by hand, and which text an event leads to. The mocked
 * `translate` gives the last part of the key and the values as JSON, so an expected text shows
 * both the chosen message and what it was given.
 */
import { expect, test, vi } from 'vitest'

vi.mock('../../texts', () => ({
  currentLocale: () => 'en',
  translate: (key: string, values?: object) =>
    `${key.split('.').at(-1)} ${values ? JSON.stringify(values) : ''}`.trim(),
}))
const { createTransferProgressFormatter, createTransferProgressText } = await import('./progress')

const MIB = 1024 * 1024

test('a speed is told after a while, and anew after each change of what happens', () => {
  let now = 0
  const format = createTransferProgressFormatter(() => now)
  const at = (time: number, received: number, phase: 'download' | 'upload' = 'download') => {
    now = time
    return format({ received: received * MIB, total: 100 * MIB, phase }).speed
  }
  // 8 MB in 800 ms make 10 MB/s, which stays until 1600; then 10 more MB make 12.5, shown as 13.
  // Falling from 10 to 8 is no new start, since 8 is compared with the last sample of 0.
  expect([at(0, 0), at(799, 10), at(800, 8), at(1599, 20), at(1600, 18)]).toEqual([
    '—',
    '—',
    '10 MB/s',
    '10 MB/s',
    '13 MB/s',
  ])
  // 5 is below the last sample of 18 and starts anew; the upload does so by its phase, though its
  // bytes grow.
  expect([at(1700, 5), at(2500, 13), at(2600, 14, 'upload')]).toEqual(['—', '10 MB/s', '—'])
})

test.each([
  [{ received: 0, total: 10 }, 'fetching'],
  [{ received: MIB, total: 4 * MIB }, 'downloadProgress {"received":"1 MB","total":"4 MB","speed":"—","percent":25}'],
  [{ received: 9, total: 3 }, 'downloadProgress {"received":"0 MB","total":"0 MB","speed":"—","percent":100}'],
  [{ received: MIB, total: 0 }, expect.stringMatching(/^downloadProgressUnknown /)],
  [{ received: 0, total: 9, phase: 'upload' as const }, expect.stringMatching(/^uploadProgress .*"percent":0/)],
])('of %o the user reads %s', (event, text) => {
  expect(createTransferProgressText(() => 0)(event)).toEqual(text)
})

/*
 * Checks the parts of page requests that can be judged without a browser: how places, cookies,
 * modifier keys and wait conditions are read, and how addresses are matched. The last test works
 * on real folders under the system's temporary directory.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, test } from 'vitest'
import { modifiersOf } from './acts'
import { reclaimStaleProcessRoots } from './artifacts'
import { parseGeolocationInput } from './emulation'
import { parseCookieInput } from './storage'
import { buildWaitPredicate, matchesAddress } from './waits'

// An expected text stands for a part of the error message, an expected object for the whole
// result. Numbers may come as text: '48.2' becomes 48.2.
test.each<[object, object | string]>([
  [{ clear: true }, { clear: true }],
  [
    { latitude: '48.2', longitude: 16 },
    { clear: false, latitude: 48.2, longitude: 16 },
  ],
  [{ latitude: 91, longitude: 0 }, 'latitude must be between -90 and 90.'],
  [{ latitude: 1, longitude: 1, accuracy: -1 }, 'accuracy must be non-negative.'],
  [{ latitude: 1 }, 'latitude and longitude are required (or set clear=true)'],
])('a place %j', (fields, expected) => {
  if (typeof expected === 'string') expect(() => parseGeolocationInput({ ...fields })).toThrow(expected)
  else expect(parseGeolocationInput({ ...fields })).toEqual(expected)
})

// A sameSite in the wrong case and a `secure` that is no boolean are left out without an error,
// but a wrong `expires` is refused.
test.each<[object, object | string]>([
  [{ url: 'http://a.test', sameSite: 'lax', secure: 'yes' }, { url: 'http://a.test' }],
  [
    { domain: 'a.test', path: '/', sameSite: 'Lax', expires: 5 },
    { domain: 'a.test', path: '/', sameSite: 'Lax', expires: 5 },
  ],
  [{ domain: 'a.test' }, 'cookie requires url, or domain+path'],
  [{ url: 'http://a.test', value: undefined }, 'cookie name and value are required'],
  [{ url: 'http://a.test', expires: 'soon' }, 'cookie.expires must be a number.'],
])('a cookie %j', (fields, expected) => {
  // The fields come last, so the row with `value: undefined` takes the default value away again.
  const cookie = { name: 'n', value: '', ...fields }
  if (typeof expected === 'string') expect(() => parseCookieInput(cookie)).toThrow(expected)
  else expect(parseCookieInput(cookie)).toEqual({ name: 'n', value: '', ...expected })
})

test('keys that are held, and what is waited for', () => {
  expect(modifiersOf(['Ctrl', 'shift', 'CMD', 'hyper', 3])).toEqual(['Control', 'Shift', 'Meta'])
  expect(modifiersOf('alt')).toEqual([])
  // The quote has to arrive escaped in the script, and a text of blanks adds no condition.
  expect(buildWaitPredicate({ selector: '"', text: ' ' })).toBe(
    '(async () => document.querySelector("\\"") !== null)()',
  )
  expect(buildWaitPredicate({ timeMs: 5 })).toBeUndefined()
  const url = 'http://a.test/done?id=5'
  expect(
    ['/done', 'http://*/done*', 'http://*/done', '*done*done*', url].map((one) => matchesAddress(one, url)),
  ).toEqual([...[true, true, false, false, true]])
})

test('what ended processes have left is removed', async () => {
  const root = mkdtempSync(path.join(os.tmpdir(), 'process-roots-'))
  const folders = ['process-999999999', `process-${process.pid}`, `process-${process.ppid}`, 'process-1a', 'other']
  for (const folder of folders) mkdirSync(path.join(root, folder, 'in'), { recursive: true })
  await reclaimStaleProcessRoots(root)
  // Only the first folder goes: the next two belong to running processes, and the last two names
  // are not 'process-' with a plain number.
  expect(folders.filter((folder) => existsSync(path.join(root, folder)))).toEqual(folders.slice(1))
  // A root that does not exist must not make it throw.
  await reclaimStaleProcessRoots(path.join(root, 'none'))
  rmSync(root, { recursive: true })
})

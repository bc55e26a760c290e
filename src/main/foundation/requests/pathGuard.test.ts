/*
 * Tests the decision of isPathAllowedAgainst, first on paths that are only text, then on real
 * links in a temporary home that is made anew for each test and removed afterwards.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { isPathAllowedAgainst } from './pathGuard'

let home: string

beforeEach(() => {
  // The temporary folder can itself lie behind a link, as on macOS. With its real path the only
  // links in play are those a test makes.
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-guard-')))
  fs.mkdirSync(path.join(home, '.ssh'))
  fs.writeFileSync(path.join(home, '.ssh/id'), 'secret')
})
afterEach(() => fs.rmSync(home, { recursive: true }))

test('texts alone decide where nothing exists', () => {
  // Target, denied roots, platform, and whether the path is allowed. A root matches only as a
  // whole or up to a separator, so /none/secrets passes where /none/secret is denied.
  const cases: [string, string[], NodeJS.Platform, boolean][] = [
    ['', [], 'linux', false],
    ['notes.md', [], 'linux', false],
    ['/none/secret', ['/none/secret/'], 'linux', false],
    ['/none/secret/a/../b', ['/none/secret'], 'linux', false],
    ['/none/secrets', ['/none/secret'], 'linux', true],
    ['/none/SECRET', ['/none/secret'], 'linux', true],
    ['/none/SECRET', ['/none/secret'], 'darwin', false],
    ['/anything', ['/'], 'linux', false],
    ['Q:\\Users\\me\\.SSH\\id', ['Q:\\users\\me\\.ssh'], 'win32', false],
    ['\\\\?\\Q:\\users\\me\\.ssh\\id', ['Q:\\users\\me\\.ssh'], 'win32', false],
    ['\\\\?\\UNC\\host\\share\\x', ['\\\\host\\share'], 'win32', false],
    ['Q:\\users\\me\\notes', ['Q:\\users\\me\\.ssh'], 'win32', true],
  ]
  for (const [target, roots, platform, allowed] of cases) {
    expect(isPathAllowedAgainst(target, roots, platform), `${platform} ${target}`).toBe(allowed)
  }
})

test('a link into a denied folder is followed, from either side', () => {
  const denied = [path.join(home, '.ssh')]
  fs.symlinkSync(path.join(home, '.ssh/id'), path.join(home, 'notes.md'))
  fs.symlinkSync(path.join(home, '.ssh'), path.join(home, 'folder'))
  expect(isPathAllowedAgainst(path.join(home, 'notes.md'), denied)).toBe(false)
  // The file is missing, so its nearest existing folder is resolved: the path becomes
  // .ssh/not-there-yet and is refused.
  expect(isPathAllowedAgainst(path.join(home, 'folder/not-there-yet'), denied)).toBe(false)
  // Here the root is the link. Its real path counts as well, and that holds .ssh/id.
  expect(isPathAllowedAgainst(path.join(home, '.ssh/id'), [path.join(home, 'folder')])).toBe(false)
  expect(isPathAllowedAgainst(path.join(home, 'other.md'), denied)).toBe(true)
})

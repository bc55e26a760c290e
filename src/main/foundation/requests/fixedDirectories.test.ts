/*
 * Tries measuring and opening on a real directory tree that contains links, with a mocked function
 * in place of the system's opener.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getFixedDirectoryStats, openOrCreateFixedDirectory } from './fixedDirectories'

let folder: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-fixed-'))
  fs.mkdirSync(path.join(folder, 'real/deep'), { recursive: true })
  fs.writeFileSync(path.join(folder, 'real/a'), '12345')
  fs.writeFileSync(path.join(folder, 'real/deep/b'), '123')
  fs.symlinkSync(path.join(folder, 'real'), path.join(folder, 'link'))
  // This link leads back to its own ancestor, so a walk that followed links would go round in it.
  fs.symlinkSync(path.join(folder, 'real'), path.join(folder, 'real/deep/loop'))
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

test('only regular files count, and links are not followed', async () => {
  // The 5 bytes of "a" and the 3 of "deep/b" make 8; the loop adds neither bytes nor a file.
  expect(await getFixedDirectoryStats(path.join(folder, 'real'))).toEqual({ bytes: 8, fileCount: 2 })
  for (const name of ['link', 'none', 'real/a']) {
    expect(await getFixedDirectoryStats(path.join(folder, name)), name).toEqual({ bytes: 0, fileCount: 0 })
  }
})

test('a missing directory is made, a link is never opened, a changed owner stops it', async () => {
  const open = vi.fn(async () => '')
  const fresh = path.join(folder, 'new/one')
  expect(await openOrCreateFixedDirectory(path.join(folder, 'link'), () => true, open)).toBe(false)
  // The owner is asked before mkdir, hence no directory is left behind below.
  await expect(openOrCreateFixedDirectory(fresh, () => false, open)).rejects.toThrow('owner changed')
  expect(open).not.toHaveBeenCalled()
  expect(fs.existsSync(fresh)).toBe(false)
  expect(await openOrCreateFixedDirectory(fresh, () => true, open)).toBe(true)
  // The directory still exists after the failed opening, so the opener's message is thrown instead
  // of false being returned.
  await expect(
    openOrCreateFixedDirectory(
      fresh,
      () => true,
      async () => 'no program',
    ),
  ).rejects.toThrow('no program')
})

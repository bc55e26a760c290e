/*
 * Runs the copy functions on real files in a temporary folder, made anew for each test, and the
 * clipboard function with a mocked runner, so that no program starts.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { copyFileToClipboard, openFileSource } from './fileCopies'

let folder: string
const inFolder = (name: string) => path.join(folder, name)
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-copy-'))
  fs.writeFileSync(inFolder('a'), 'content')
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

test('a copy is whole, replaces only where it may, and never follows a link', async () => {
  // Longer than "content", so a copy that did not truncate would leave a visible tail.
  fs.writeFileSync(inFolder('there'), 'something longer than that')
  const careful = await openFileSource(inFolder('a'), { exclusive: true })
  await expect(careful.copyTo(inFolder('there'))).rejects.toThrow('EEXIST')
  await careful.close()
  const plain = await openFileSource(inFolder('a'))
  await plain.copyTo(inFolder('there'))
  // The second copy from one source shows that reading begins at byte 0 again.
  await plain.copyTo(inFolder('second'))
  await plain.close()
  expect(['there', 'second'].map((name) => fs.readFileSync(inFolder(name), 'utf8'))).toEqual(['content', 'content'])
  fs.symlinkSync(inFolder('a'), inFolder('link'))
  await expect(openFileSource(inFolder('link'))).rejects.toThrow()
})

test('a file name can never become part of a command', async () => {
  const run = vi.fn(async (_program: string, _args: readonly string[], _env: NodeJS.ProcessEnv) => {})
  // PowerShell takes the curly quote U+2019 as a closing single quote, so escaping only the plain
  // one would not do.
  const hostile = 'C:\\a\u2019; Remove-Item x'
  await copyFileToClipboard(hostile, 'win32', run)
  expect(run.mock.calls[0]?.[1].join(' ')).not.toContain('Remove-Item')
  expect(Object.values(run.mock.calls[0]?.[2] ?? {})).toContain(hostile)
})

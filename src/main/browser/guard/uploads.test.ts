import fs from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createMediaStore } from './mediaStore'
import { filesForPage } from './uploads'

let home: string
const at = (...names: string[]) => path.join(home, ...names)

beforeEach(async () => {
  home = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'marnu-uploads-')))
  await fs.mkdir(at('uploads/folder'), { recursive: true })
  await fs.mkdir(at('media/inbound/deep'), { recursive: true })
  for (const file of [
    'uploads/both',
    'media/inbound/both',
    'media/inbound/came in',
    'media/inbound/deep/file',
    'secret',
  ]) {
    await fs.writeFile(at(file), file)
  }
})
afterEach(() => fs.rm(home, { recursive: true, force: true }))

const places = () => ({ uploadDirs: [at('uploads')], inboundMediaDir: at('media/inbound') })

test.each([
  ['both', 'uploads/both'],
  ['media://inbound/both', 'media/inbound/both'],
  ['MEDIA://inbound/came%20in', 'media/inbound/came in'],
  ['./media/inbound/came in', 'media/inbound/came in'],
  ['came in', 'media/inbound/came in'],
  ['media://inbound/a/b', /^Invalid media reference: media:/],
  ['media://inbound/..%2fsecret', /^Invalid media reference: media:/],
  ['media://outbound/a', 'Unsupported media reference location: outbound'],
  ['media:///a', 'Unsupported media reference location: (missing)'],
  ['deep/file', /must be a direct child of inbound media directory/],
  ['../secret', /must stay within inbound media directory/],
  ['folder', /must stay within/],
])('a page gets %s as %s', async (requested, expected) => {
  const resolved = await filesForPage(['both', requested], places())
  if (resolved.ok) expect(resolved.paths).toEqual([at('uploads/both'), at(String(expected))])
  else expect(resolved.error).toMatch(expected)
})

test('a session has several places to give from', async () => {
  const uploadDirs = [at('uploads'), at('media')]
  expect(await filesForPage(['inbound/came in', at('uploads/both')], { uploadDirs })).toEqual({
    ...{ ok: true, paths: [at('media/inbound/came in'), at('uploads/both')] },
  })
  expect(await filesForPage(['none'], { uploadDirs })).toMatchObject({ ok: false })
})

test('media are kept once, and pictures of pages not for ever', async () => {
  let now = Date.now()
  const save = createMediaStore(at('store'), () => now)
  const saved = await save(Buffer.from('one'), 'image/png; charset=binary')
  expect(saved).toEqual({ path: at('store/inbound/7692c3ad3540bb80.png'), size: 3 })
  expect(await save(Buffer.from('one'), 'image/png')).toEqual(saved)
  await expect(save(Buffer.alloc(2 * 1024 * 1024), 'image/png', 'inbound', 1024 * 1024)).rejects.toThrow(
    'Media exceeds 1MB limit',
  )
  const old = await save(Buffer.from('old'), 'image/png', 'browser')
  now += 8 * 24 * 3_600_000
  await fs.utimes(old.path, 0, (now - 8 * 24 * 3_600_000) / 1000)
  await fs.writeFile(at('store/browser/new'), 'new')
  await fs.utimes(at('store/browser/new'), 0, now / 1000)
  await save(Buffer.from('old 2'), 'image/png', 'browser')
  expect(await fs.readdir(at('store/browser'))).toContain('new')
  await expect(fs.stat(old.path)).rejects.toThrow('ENOENT')
  await fs.stat(saved.path)
})

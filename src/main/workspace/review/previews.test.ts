/*
 * Runs picture and document previews and the opening of files through their channels, against a
 * real repository made anew for each test. The diffs passed in come mostly from a look at the
 * repository, so changing a file afterwards shows what a stale diff gives. The last test works on
 * the picture cache alone.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { ImagePreviewDataUrlCache } from './imagePreviews'
import { startReview, type TestReview } from './review.testing'

let bench: TestReview
beforeEach(async () => {
  bench = await startReview(await createTestDatabase())
})
afterEach(() => bench.stop())

const dataUrl = (content: string) => `data:image/png;base64,${Buffer.from(content).toString('base64')}`

test('a picture is shown as it was and as it is, and never from outside the repository', async () => {
  const { write, commit, see, ask, channels, git, root, home } = bench
  write('a.png', 'old\0')
  write('b.png', 'old\0')
  commit()
  const commitOid = git('rev-parse', 'HEAD').trim()
  write('a.png', 'staged\0')
  git('add', '.')
  // The file now differs in HEAD, index and working tree, so each answer tells which of them was
  // read.
  write('a.png', 'now\0')
  fs.rmSync(path.join(root, 'b.png'))
  fs.writeFileSync(path.join(home, 'secret.png'), 'secret')
  fs.symlinkSync(path.join(home, 'secret.png'), path.join(root, 'link.png'))
  // This is a Git LFS pointer: text in place of the picture, under a picture's name.
  write('stored.png', 'version https://git-lfs.github.com/spec/v1\noid sha256:1\nsize 1\n')
  const { staged, unstaged } = await see()
  const preview = (diff: ReturnType<typeof staged>) => ask(channels.imagePreview, { sessionId: 's1', diff })
  expect(await preview(unstaged('a.png'))).toMatchObject({
    old: { dataUrl: dataUrl('staged\0') },
    new: { dataUrl: dataUrl('now\0') },
  })
  expect(await preview(staged('a.png'))).toMatchObject({ old: { dataUrl: dataUrl('old\0') } })
  expect(await preview(unstaged('b.png'))).toMatchObject({ old: { present: true }, new: null })
  expect((await preview(unstaged('link.png'))).new).toMatchObject({
    present: false,
    error: 'image symlink preview is unavailable',
  })
  expect((await preview(unstaged('stored.png'))).new).toMatchObject({
    present: false,
    error: expect.stringContaining('Git LFS'),
  })

  const { diffs } = await ask(channels.commitDiff, { sessionId: 's1', oid: commitOid })
  // Without blob ids the sides must be looked up in the trees of the commit. The old side stays
  // null because the commit added the file.
  const diff = { ...(diffs[0] ?? unstaged('a.png')), index: { oldOid: null, newOid: null } }
  expect(await ask(channels.imagePreview, { sessionId: 's1', diff, commitOid })).toMatchObject({
    old: null,
    new: { dataUrl: dataUrl('old\0') },
  })
})

test('a document is read from where the diff has it', async () => {
  const { write, commit, see, ask, channels, git, root } = bench
  write('docs/a.md', 'old')
  commit()
  write('docs/a.md', 'staged')
  git('add', '.')
  write('docs/a.md', 'now')
  const { staged, unstaged } = await see()
  const read = (diff: ReturnType<typeof staged>) => ask(channels.markdownPreview, { sessionId: 's1', diff })
  expect(await read(staged('docs/a.md'))).toMatchObject({ state: 'loaded', text: 'staged' })
  // The repository's root comes with its links resolved, so the expected folder has to be resolved
  // too.
  const baseDir = path.join(fs.realpathSync(root), 'docs')
  expect(await read(unstaged('docs/a.md'))).toMatchObject({ text: 'now', baseDir })
  fs.rmSync(path.join(root, 'docs/a.md'))
  // The diff was taken before the removal and still points to the working tree, so the read fails
  // instead of falling back to the index.
  expect(await read(unstaged('docs/a.md'))).toMatchObject({ state: 'missing' })
})

test('a file is opened where it really lies', async () => {
  const { write, ask, channels, opened, root } = bench
  write('f', 'one\n')
  fs.symlinkSync('/etc/passwd', path.join(root, 'out'))
  await ask(channels.openFile, { sessionId: 's1', path: 'f' })
  expect(opened).toEqual([path.join(fs.realpathSync(root), 'f')])
  const refused = (name: string) => expect(ask(channels.openFile, { sessionId: 's1', path: name })).rejects
  await refused('out').toThrow('[PRECONDITION_FAILED] File resolves outside the repository')
  await refused('gone').toThrow('[PRECONDITION_FAILED] File does not exist in the working tree')
})

test('the cache keeps what was looked at last, within its bounds', () => {
  const cache = new ImagePreviewDataUrlCache({ maxEntries: 2, maxBytes: 10 })
  // Looking a key up also counts as use, so each call of `kept` renews the entries it finds, in
  // the order of the letters.
  const kept = () => ['a', 'b', 'c', 'd'].filter((key) => cache.get(key) !== null)
  cache.set('a', 'A', 4)
  cache.set('b', 'B', 4)
  cache.get('a')
  // "a" was just looked up, so "b" is the oldest and makes room for the third entry.
  cache.set('c', 'C', 4)
  expect(kept()).toEqual(['a', 'c'])
  // 11 bytes can't fit into 10 at all, so nothing is stored and nothing else is pushed out.
  cache.set('d', 'D', 11)
  expect(kept()).toEqual(['a', 'c'])
  // With 4 + 4 bytes held, 9 more make 17. Dropping "a" leaves 13, still too much, so "c" goes as
  // well.
  cache.set('d', 'D', 9)
  expect(kept()).toEqual(['d'])
})

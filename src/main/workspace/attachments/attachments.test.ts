import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { shownAddressOf, storedAddressOf } from '@marnu/maker-shared/mediaAddress'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createChatImages } from './chatImages'
import { createStagedAttachments } from './stagedAttachments'

let root: string
beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-attachments-'))
})
afterEach(() => fs.rmSync(root, { recursive: true, force: true }))

const stagedIn = () => createStagedAttachments((owner) => path.join(root, owner), { warn: vi.fn() })
const copyTo = (file: string) => fs.promises.writeFile(file, 'four')

test.each([
  ['report.pdf', 'report.pdf'],
  ['../../etc/passwd', 'passwd'],
  ['C:\\a\\b?.txt', 'b.txt'],
  ['???', 'attachment'],
  [`${'x'.repeat(200)}.png`, `${'x'.repeat(76)}.png`],
  [`${'报'.repeat(79)}.png`, `${'报'.repeat(65)}.png`], // 255 bytes are the limit of a file system
])('%s is staged as %s', async (suggestedName, name) => {
  const request = { ownerId: 'me', suggestedName, copyTo, expectedSize: 4n }
  const file = await stagedIn().stageLocalFileToCache(request)
  expect(path.dirname(file)).toBe(path.join(root, 'me/chat-attachments'))
  expect(path.basename(file).slice(37)).toBe(`${name}.bin`)
  expect([file, path.dirname(file)].map((made) => fs.statSync(made).mode & 0o077)).toEqual([0, 0])
})

test('a source that changes while it is copied leaves nothing behind', async () => {
  const request = { ownerId: 'me', suggestedName: 'a', copyTo, expectedSize: 5n }
  await expect(stagedIn().stageLocalFileToCache(request)).rejects.toThrow('staged size mismatch: got 4, expect 5')
  expect(fs.readdirSync(path.join(root, 'me/chat-attachments'))).toEqual([])
})

test("only the owner's own staged files are cleaned up, and only while the owner is the same", async () => {
  const staged = stagedIn()
  const stage = (ownerId: string) =>
    staged.stageLocalFileToCache({ ownerId, suggestedName: 'a', copyTo, expectedSize: 4n })
  const [mine, theirs] = [await stage('me'), await stage('other')]
  const picture = path.join(path.dirname(mine), 'a.png')
  fs.writeFileSync(picture, '')
  const filePaths = [mine, theirs, picture, path.relative(process.cwd(), mine), null]
  const cleanUp = staged.cleanupOwnedUnpersistedStagedChatAttachments
  await cleanUp({ ownerId: 'me', filePaths, canRemove: () => false })
  expect(fs.existsSync(mine)).toBe(true)
  await cleanUp({ ownerId: 'me', filePaths })
  expect([mine, theirs, picture].map((file) => fs.existsSync(file))).toEqual([false, true, true])
})

test('a page gets the pictures that messages name, but nothing else', async () => {
  const images = createChatImages(root, (file) => !file.includes('secret'))
  /** As the browser and the shell do it. */
  const load = (address: string) => {
    const url = new URL(shownAddressOf(address) ?? '/media/', 'http://page')
    return images.serve({ path: decodeURIComponent(url.pathname.slice('/media/'.length)), query: url.searchParams })
  }
  const stored = await images.ingestChatImageBuffer(Buffer.from('pixels'), 'image/png')
  expect(await images.ingestChatImageBuffer(Buffer.from('pixels'), 'image/png')).toEqual(stored)
  expect(storedAddressOf(stored.path)).toBe(stored.url)
  expect(await load(stored.url)).toMatchObject({
    headers: { 'content-type': 'image/png' },
    body: Buffer.from('pixels'),
  })

  const write = (name: string) => {
    fs.writeFileSync(path.join(root, name), name)
    return storedAddressOf(path.join(root, name))
  }
  const odd = write('ü &1#.JPG')
  expect(await load(odd)).toMatchObject({ headers: { 'content-type': 'image/jpeg' } })
  expect(await load(write('secret.png'))).toMatchObject({ status: 403, body: new Uint8Array() })
  for (const address of [write('notes.txt'), storedAddressOf('/missing.png'), stored.url.replace(/.\.png/, '!.png')]) {
    expect(await load(address), address).toBeNull()
  }
})

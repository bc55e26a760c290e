import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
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

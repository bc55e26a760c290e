/*
 * Tests the drafts through the requests of a window and looks at the files they leave on the disk.
 * Each test has a new fake shell; calling `start` twice on it plays a restart over the same
 * folder. The active owner is asked for at each call, so a test changes it by assigning `ownerId`.
 * Each test disposes of its drafts before the shell goes.
 */
import fs from 'node:fs'
import path from 'node:path'
import { MAX_DRAFT_LENGTH } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { OwnerWork } from '../foundation/ownerWork'
import { createFakeShell } from '../foundation/window/fakeShell.testing'
import { createDrafts } from '.'
import { MAX_DRAFTS } from './limits'

let desktop: ReturnType<typeof createFakeShell>
let ownerId: string | null

beforeEach(() => {
  desktop = createFakeShell()
  ownerId = 'local'
})
afterEach(() => desktop.dispose())

const folderOf = (owner: string) => path.join(desktop.shell.paths.userData, owner)

async function start() {
  const { shell, router } = desktop
  const accounts = {
    getActiveAppSession: () => ({ mode: 'local' as const, dataOwnerId: ownerId, generation: 1 }),
    ownerDir: folderOf,
  }
  const drafts = createDrafts({
    accounts,
    router,
    captureOwner: () =>
      ({ push: (channel, payload, knowing) => router.push(channel, payload, undefined, knowing) }) as OwnerWork,
  })
  const window = await shell.windows.open({ label: 'main', route: '/' })
  // Speaks as the main window. `save` and `read-all` answer at once, while `flush` has to be
  // awaited.
  const ask = (name: string, ...args: unknown[]) =>
    router.dispatch({ kind: 'window', window }, `composer-drafts:${name}`, args)
  const save = (key: string, text: string | null, owner = 'local') => ask('save', key, text, owner)
  const readAll = () => (ask('read-all') as { readonly texts: unknown }).texts
  return { ask, save, readAll, drafts }
}

test('a draft is on the disk within a second, and the next start has it', async () => {
  const first = await start()
  first.save('a', 'one')
  first.save('a', 'one and more')
  first.save('b', 'sent')
  first.save('b', null)
  // `b` was taken back in the same step, before a timer could fire, so only the file of `a` is
  // left. Until the folder exists `readdirSync` throws, and the poll goes on over that.
  await expect.poll(() => fs.readdirSync(path.join(folderOf('local'), 'drafts')), { timeout: 1000 }).toHaveLength(1)
  // Killed in the middle of a write.
  const left = path.join(folderOf('local'), 'drafts', `${'0'.repeat(64)}.json.${crypto.randomUUID()}.tmp`)
  fs.writeFileSync(left, '{"key":"a","te')
  await first.drafts.dispose()

  const second = await start()
  expect(second.readAll()).toEqual({ a: 'one and more' })
  // Its text breaks off in the middle, so the start has to delete it by its name and not try to
  // read it.
  expect(fs.existsSync(left)).toBe(false)
  await second.drafts.dispose()
})

test('a file counts as attached as long as a draft has it', async () => {
  const { save, drafts } = await start()
  const file = '/data/chat-attachments/0a1b-plan “B” 计划.pdf.bin'
  // The path lies two layers of JSON deep and has spaces, curly quotes and Chinese characters, so
  // it has to be found in spite of the nesting.
  save('fork', JSON.stringify({ draft: JSON.stringify({ attachments: [{ path: file }] }) }))
  expect(drafts.hasFile(file)).toBe(true)
  save('fork', null)
  expect(drafts.hasFile(file)).toBe(false)
  await drafts.dispose()
})

test('other windows hear of a draft, and other owners never see it', async () => {
  const { ask, save, readAll, drafts } = await start()
  const other = await desktop.shell.windows.open({ label: 'secondary', route: '/' })
  save('a', 'one')
  save('a', 'one')
  const pushed = desktop.windows().map((window) => window.pushed)
  // Two equal saves make one push. The first window gets none because it saved the draft itself;
  // the push names it by `windowId: 1`.
  expect(pushed).toEqual([[], [['composer-drafts:saved', { key: 'a', text: 'one', windowId: 1 }]]])
  expect(other.id).toBe(2)
  ownerId = 'somebody'
  expect(readAll()).toEqual({})
  // The last words of a page that is just leaving.
  save('a', 'two')
  // The owner named in the save counts, not the active one: `two` went to `local`, where it turns
  // up below.
  expect(readAll()).toEqual({})
  ownerId = null
  expect(ask('read-all')).toEqual({ ownerId: null, texts: {} })
  ownerId = 'local'
  expect(readAll()).toEqual({ a: 'two' })
  await drafts.dispose()
})

test('the newest drafts stay, and one that is too long leaves what was kept', async () => {
  const { ask, save, readAll, drafts } = await start()
  // `<=` saves one draft more than the limit, so just `key 0` has to go.
  for (let count = 0; count <= MAX_DRAFTS; count++) save(`key ${count}`, 'text')
  // Thrown before anything changes, which is why `key 9` still has its old text below.
  expect(() => save('key 9', 'x'.repeat(MAX_DRAFT_LENGTH + 1))).toThrow('at most')
  // Writes now instead of waiting for the timer, so that the files can be counted.
  await ask('flush')
  expect(readAll()).not.toHaveProperty('key 0')
  expect(readAll()).toHaveProperty('key 9', 'text')
  expect(fs.readdirSync(path.join(folderOf('local'), 'drafts'))).toHaveLength(MAX_DRAFTS)
  await drafts.dispose()
})

test('a flush that can not write says so, and the draft follows when it can', async () => {
  const { ask, save, drafts } = await start()
  // A plain file stands where the owner's folder belongs, so the drafts folder can't be created in
  // it.
  fs.writeFileSync(folderOf('local'), 'in the way')
  save('a', 'one')
  await expect(ask('flush')).rejects.toThrow()
  fs.rmSync(folderOf('local'))
  // Nothing is saved anew here: the key stayed marked after the failure, and this flush writes it.
  await ask('flush')
  expect(fs.readdirSync(path.join(folderOf('local'), 'drafts'))).toHaveLength(1)
  await drafts.dispose()
})

/*
 * Runs the shipped plug-ins through real folders: one stands for what the app brings, another for
 * an owner's data. Each call of a test's `start` builds everything anew over the same folders, as
 * a restart would, so whatever carries over must have been written to disk. The audience rule is
 * checked by itself in a table at the end.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createGhostInstallations } from '../installed'
import { createBuiltinGhosts, matchesAudience } from '.'

const log = { debug() {}, info() {}, warn() {}, error() {} } as never

test('what comes with the app is there and stays up to date, until the user removes it', async () => {
  const [shippedDir, ownerDir] = [makeTestDir(), makeTestDir()]
  // Called again with a higher version, it overwrites the manifest as an update of the app would.
  const ship = (id: string, version: string) => {
    fs.mkdirSync(path.join(shippedDir, id), { recursive: true })
    const manifest = { schemaVersion: 3, id, name: id, version, notify: true }
    fs.writeFileSync(path.join(shippedDir, id, 'ghost.json'), JSON.stringify(manifest))
  }
  ship('notes', '1.0.0')
  ship('board', '1.0.0')
  ship('staff', '1.0.0')
  fs.writeFileSync(path.join(shippedDir, 'board', 'ghost.json'), '{}') // it keeps no other one away
  fs.writeFileSync(path.join(shippedDir, 'provisioning.json'), '{"staff":{"audience":{"emails":["A@example.org"]}}}')
  const start = async () => {
    const installations = await createGhostInstallations({
      ...{ ownerDir, log, language: () => 'en', stop: async () => {}, removeData: async () => {} },
    })
    const builtin = createBuiltinGhosts({ shippedDir, ownerDir, installations, identity: () => null, log })
    await builtin.provideAll()
    return {
      builtin,
      installations,
      versions: () => installations.list().map(({ manifest }) => `${manifest.id} ${manifest.version}`),
    }
  }
  // The manifest of "board" is invalid, and "staff" is meant for an address while nobody is signed
  // in, so only "notes" is installed.
  expect((await start()).versions()).toEqual(['notes 1.0.0'])
  ship('notes', '1.1.0')
  const { builtin, versions } = await start()
  expect(versions()).toEqual(['notes 1.1.0'])
  await builtin.uninstall('_root__notes')
  // The folder is still shipped, but the recorded removal outlasts the restart: "notes" is not
  // installed again and is offered for restoring instead.
  const after = await start()
  expect(after.versions()).toEqual([])
  expect((await after.builtin.restorable()).map(({ id }) => id)).toEqual(['notes'])
  const asked: Promise<unknown>[] = []
  // Asks in the middle of `restore`, when the plug-in is installed but its id may still be among
  // the removed ones. It must no longer be offered even then. The single inner list also shows
  // that the change was told once.
  after.installations.onChanged(() => asked.push(after.builtin.restorable()))
  await after.builtin.restore('notes')
  expect(await Promise.all(asked)).toEqual([[]])
  expect((await start()).versions()).toEqual(['notes 1.1.0'])
  expect(await after.builtin.restorable()).toEqual([])
  // No such folder is shipped, so nothing gets installed and `restore` has to say so instead of
  // ending quietly.
  await expect(after.builtin.restore('gone')).rejects.toThrow('brought back')
})

test('one that is no longer supported stays where it is, says so, and comes to nobody new', async () => {
  const [shippedDir, ownerDir] = [makeTestDir(), makeTestDir()]
  fs.mkdirSync(path.join(shippedDir, 'notes'))
  const manifest = { schemaVersion: 3, id: 'notes', name: 'Notes', version: '1.0.0' }
  fs.writeFileSync(path.join(shippedDir, 'notes/ghost.json'), JSON.stringify(manifest))
  const start = async (dir: string) => {
    const installations = await createGhostInstallations({
      ...{ ownerDir: dir, log, language: () => 'ja-JP', stop: async () => {}, removeData: async () => {} },
    })
    const builtin = createBuiltinGhosts({ shippedDir, ownerDir: dir, installations, identity: () => null, log })
    await builtin.provideAll()
    return { builtin, installations }
  }
  // Installed while still supported; the retirement is written only afterwards.
  await start(ownerDir)
  const retirement = { id: 'notes-2027', messages: { en: 'Use Board.', ja: 'Board を使ってください。' } }
  fs.writeFileSync(path.join(shippedDir, 'provisioning.json'), JSON.stringify({ notes: { retirement } }))
  const { builtin, installations } = await start(ownerDir)
  // The language is "ja-JP", so the message under "ja" is chosen.
  const told = { id: 'notes-2027', message: 'Board を使ってください。', isUnread: true }
  expect(installations.list()).toMatchObject([{ retirement: told }])
  await builtin.acknowledgeRetirement('_root__notes')
  expect(installations.list()).toMatchObject([{ retirement: { ...told, isUnread: false } }])
  // A further start reads the acknowledgement from the owner's folder, and the notice stays read.
  expect((await start(ownerDir)).installations.list()).toMatchObject([{ retirement: { isUnread: false } }])
  // An owner with an empty folder never had it and doesn't get it now.
  expect((await start(makeTestDir())).installations.list()).toEqual([])
})

// Without an audience, or with "all", nobody needs to be signed in. Addresses match whatever their
// case, and an empty list admits nobody, unlike a missing one.
test.each([
  [undefined, null, true],
  ['all', null, true],
  [{ userIds: ['u1'] }, { userId: 'u1', email: null }, true],
  [{ emails: ['A@example.org'] }, { userId: 'u2', email: 'a@EXAMPLE.org' }, true],
  [{ emails: ['a@example.org'] }, null, false],
  [{ emails: [] }, { userId: 'u2', email: 'a@example.org' }, false],
])('a plug-in for %j is meant for %j: %s', (audience, identity, isMeant) => {
  expect(matchesAudience(audience, identity)).toBe(isMeant)
})

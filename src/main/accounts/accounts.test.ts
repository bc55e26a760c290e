/*
 * Tests the owner of the data on real temporary folders: entering, changing and leaving an owner,
 * and what later starts find on disk. Calling `open` twice on one folder plays a restart, because
 * the second instance knows only what the first one wrote. Some tests damage these files in
 * between to see which changes are refused. Others stay in memory and follow generations, scopes
 * and the work that belongs to an owner.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { createLogger } from '../foundation/logger'
import { createAccounts, createOwnerStay, hasPersistedSessionHint } from '.'
import { createOwnerBoundary } from './ownerBoundary'
import { makeEncryption, makeUserData } from './testAccounts'

const open = (userDataDir: string, passive = false) =>
  createAccounts({ userDataDir, encryption: makeEncryption(), passive })

test('a first start works for the local owner at once, and the next start finds everything settled', async () => {
  const userData = makeUserData()
  expect(hasPersistedSessionHint(userData)).toBe(false)
  const first = open(userData)
  const session = await first.enterOwner('local')
  expect(session).toMatchObject({ mode: 'local', dataOwnerId: 'local' })
  expect(first.isAppSessionBoundaryPending()).toBe(false)
  expect(hasPersistedSessionHint(userData)).toBe(true)
  // Stability holds for one named owner, so the same call for somebody else is refused although
  // the session is settled.
  await expect(first.withStableOwnerBoundaryMutation('local', () => 'done')).resolves.toBe('done')
  await expect(first.withStableOwnerBoundaryMutation('someone', () => 'done')).rejects.toThrow('is not stable')

  // Lies in the shared folder, outside that of any owner, until the next entry of the local owner
  // moves it.
  const allowed = path.join(userData, 'trusted-folders.json')
  fs.writeFileSync(allowed, '{}')
  const second = open(userData)
  // Asked before `enterOwner`, so the answer can come only from what the first start left on disk.
  expect(second.isGhostSkillProjectionBoundaryStableForOwner('local')).toBe(true)
  await second.enterOwner('local')
  expect([fs.existsSync(allowed), fs.readdirSync(second.ownerScopedUserDataPath())]).toEqual([
    false,
    ['trusted-folders.json'],
  ])
  // Entering the owner who is already active is no change, so work tied to the present generation
  // stays valid.
  const { generation } = second.getActiveAppSession()
  expect((await second.enterOwner('local')).generation).toBe(generation)
})

test('what works for an owner begins once the data is open, late comers too, and has ended before the next', async () => {
  const accounts = open(makeUserData())
  const told: string[] = []
  // Returns a starter whose result is the matching end. The end waits one microtask, so
  // `endOwnerWork` must await it for the "ends" entries to be there in time.
  const workAs = (name: string) => () => {
    told.push(`${name} begins`)
    return async () => {
      await Promise.resolve()
      told.push(`${name} ends`)
    }
  }
  // Registered first on purpose: its error must not keep those behind it from starting.
  accounts.onOwnerOpened(() => {
    throw new Error('this one is broken')
  })
  accounts.onOwnerOpened(workAs('first'))
  expect(told).toEqual([])
  accounts.ownerOpened()
  // The owner is already open here, so the starter runs during registration.
  const leave = accounts.onOwnerOpened(workAs('late'))
  expect(told.splice(0)).toEqual(['first begins', 'late begins'])
  await accounts.endOwnerWork()
  expect(told.splice(0)).toEqual(['first ends', 'late ends'])
  // Takes away the late one alone. The next opening starts 'first' again, which shows that
  // registrations outlast a change of owner.
  leave()
  accounts.ownerOpened()
  expect(told).toEqual(['first begins'])
})

test('the app starts although nothing can be settled on disk', async () => {
  const userData = makeUserData()
  // Folders in the places of both files make reading and writing them fail without depending on
  // file permissions.
  fs.mkdirSync(path.join(userData, 'owner-boundary.json'))
  fs.mkdirSync(path.join(userData, 'app-session.json'))
  const accounts = open(userData)
  expect(await accounts.enterOwner('local')).toMatchObject({ mode: 'local' })
  // The session works in memory, but shared files stay locked because no stable owner could be
  // recorded.
  await expect(accounts.withStableOwnerBoundaryMutation('local', () => 'done')).rejects.toThrow('is not stable')
})

test('a passive instance leaves no trace and changes nothing that is shared', async () => {
  const userData = makeUserData()
  const accounts = open(userData, true)
  expect(await accounts.enterOwner('local')).toMatchObject({ mode: 'local' })
  // Even entering an owner must not create a file or a folder here.
  expect(fs.readdirSync(userData)).toEqual([])
  await expect(accounts.withStableOwnerBoundaryMutation('local', () => {})).rejects.toThrow('Passive')
})

const quarantine = { version: 1, phase: 'released', transitionId: 'a', updatedAt: 5 }

// The last column tells whether shared files may be changed before the owner is entered again.
// Only a well-formed release lets them; a blank transition id or a negative time counts as still
// locked.
test.each([
  ['a crash in the middle of an owner commit', 'owner-boundary.json', { phase: 'switching', ownerId: 'local' }, false],
  ['another owner', 'owner-boundary.json', { phase: 'stable', ownerId: 'anna' }, false],
  ['a quarantine', 'owner-boundary-quarantine.json', { ...quarantine, phase: 'quarantined' }, false],
  ['a released quarantine', 'owner-boundary-quarantine.json', quarantine, true],
  ['a damaged release', 'owner-boundary-quarantine.json', { ...quarantine, transitionId: ' ' }, false],
  ['an impossible release', 'owner-boundary-quarantine.json', { ...quarantine, updatedAt: -1 }, false],
])('%s: shared files stay locked until the next start has settled the owner', async (_, file, record, stable) => {
  const userData = makeUserData()
  await open(userData).enterOwner('local')
  // Written after a settled start, so the refusals come from this record and not from a missing
  // one.
  fs.writeFileSync(path.join(userData, file), JSON.stringify(record))
  const accounts = open(userData)
  // Turns the rejection into a value, so one helper serves before and after settling.
  const change = () => accounts.withStableOwnerBoundaryMutation('local', () => 'done').catch(() => 'refused')
  expect(await change()).toBe(stable ? 'done' : 'refused')
  await accounts.enterOwner('local')
  expect(await change()).toBe('done')
})

test('an owner commit that fails changes nothing', async () => {
  const userDataDir = makeUserData()
  const log = createLogger('test')
  const boundary = createOwnerBoundary({ userDataDir, passive: false, log })
  await boundary.commitOwner('local', () => {})
  const failing = boundary.commitOwner('anna', () => {
    // While the commit runs even the former owner isn't stable, so nobody can change shared files
    // halfway through.
    expect(boundary.isGhostSkillProjectionBoundaryStableForOwner('local')).toBe(false)
    throw new Error('teardown failed')
  })
  await expect(failing).rejects.toThrow('teardown failed')
  // The failure brings the former owner back as stable, without another commit.
  expect(boundary.isGhostSkillProjectionBoundaryStableForOwner('local')).toBe(true)
})

test('commits: which owner results, when the generation rises, what the boundary hook sees', () => {
  const userData = makeUserData()
  const accounts = open(userData)
  const seen: string[] = []
  accounts.appSessionCommitBoundaryHook.set(({ previous, next }) => {
    // The hook runs before the new session is put in place, so it can still finish things under
    // the former owner.
    expect(accounts.getActiveAppSession()).toEqual(previous)
    seen.push(`${previous.dataOwnerId} > ${next.dataOwnerId}`)
  })
  // The given id has no effect, as local mode has a fixed owner. The generation goes from 0 to 1.
  expect(accounts.commitActiveAppSession('local', 'ignored')).toEqual({
    mode: 'local',
    dataOwnerId: 'local',
    generation: 1,
  })
  // Repeating the same owner keeps generation 1; only the forced commit below makes it 2.
  expect(accounts.commitActiveAppSession('local').generation).toBe(1)
  expect(accounts.commitActiveAppSession('local', undefined, true).generation).toBe(2)
  expect(accounts.commitVolatileAppSession('cloud', ' anna ').dataOwnerId).toBe('anna')
  // Refused before anything is touched: the session stays with anna at generation 3.
  expect(() => accounts.commitActiveAppSession('cloud', '   ')).toThrow('requires a verified data owner')
  expect(accounts.getActiveAppSession()).toEqual({ mode: 'cloud', dataOwnerId: 'anna', generation: 3 })
  expect(hasPersistedSessionHint(userData)).toBe(true) // The volatile commit wrote nothing.
  expect(accounts.commitActiveAppSession('signed-out').dataOwnerId).toBeNull()
  expect(hasPersistedSessionHint(userData)).toBe(false)
  // The forced commit is missing, since the hook is called for a change of mode or owner and not
  // for a higher generation.
  expect(seen).toEqual(['null > local', 'local > anna', 'anna > null'])
})

test('work of a former owner is recognised, also after that owner came back', () => {
  const accounts = open(makeUserData())
  // Without an owner there is no scope key, so this scope holds a stamp alone and is compared by
  // that.
  const signedOut = accounts.captureDataOwnerBroadcastScope()
  expect(accounts.isDataOwnerBroadcastScopeCurrent(signedOut)).toBe(true)
  expect(() => accounts.activeOwnerScopeKey()).toThrow()

  accounts.commitActiveAppSession('local')
  const local = accounts.captureDataOwnerBroadcastScope()
  const stampOnly = { ownerStamp: accounts.getActiveDataOwnerPushStamp() }
  expect(accounts.isDataOwnerBroadcastScopeCurrent(signedOut)).toBe(false)

  const release = accounts.beginAppSessionBoundary()
  expect(accounts.isDataOwnerBroadcastScopeCurrent(local)).toBe(false)
  release()
  // A second release must do nothing. Counted twice, it could cancel a boundary that somebody else
  // still holds open.
  release()
  expect(accounts.isDataOwnerBroadcastScopeCurrent(local)).toBe(true)

  // Raises the generation but not the epoch, so the scope with a key survives while the bare stamp
  // goes stale.
  accounts.commitActiveAppSession('local', undefined, true)
  expect(accounts.isDataOwnerBroadcastScopeCurrent(local)).toBe(true)
  expect(accounts.isDataOwnerBroadcastScopeCurrent(stampOnly)).toBe(false)

  accounts.commitActiveAppSession('signed-out')
  expect(accounts.isDataOwnerBroadcastScopeCurrent(local)).toBe(false)
  expect(accounts.isDataOwnerBroadcastScopeCurrent({})).toBe(false)
  // The owner is the same as at first, but the epoch went from 1 to 3 by way of the signed-out
  // session, so the old key no longer matches.
  accounts.commitActiveAppSession('local')
  expect(accounts.isDataOwnerBroadcastScopeCurrent(local)).toBe(false)
})

test('features of the cloud account: refused without one, postponed while the owner changes', () => {
  const accounts = open(makeUserData())
  accounts.commitActiveAppSession('local')
  const ask = () => accounts.requireAppCapability('canUseDeviceLink', 'Device Link requires a Marnu account.')
  expect(ask).toThrow('[PERMISSION_DENIED] Device Link requires a Marnu account.')
  accounts.commitActiveAppSession('cloud', 'anna')
  expect(ask).not.toThrow()
  // The mode is still 'cloud', so the error must say that it is switching and not that an account
  // is missing.
  const release = accounts.beginAppSessionBoundary()
  expect(ask).toThrow('[PRECONDITION_FAILED] App session is switching')
  release()
  expect(ask).not.toThrow()
})

test('what hangs while an owner leaves keeps nobody from his data', async () => {
  const stay = createOwnerStay(createLogger('accounts'), 20)
  // This end never settles. `endOwnerWork` has to give up on it, or the test would hang here.
  stay.onOwnerOpened(() => () => new Promise(() => {}))
  stay.ownerOpened()
  await stay.endOwnerWork()
  stay.ownerOpened()
})

test('every owner has a folder of their own', () => {
  const userData = makeUserData()
  const accounts = open(userData)
  const folders = ['local', 'Anna', 'anna', '../../etc', 'a/b'].map(accounts.ownerDir)
  // Compared in lower case because 'Anna' and 'anna' would share a folder on a file system that
  // ignores case.
  expect(new Set(folders.map((folder) => folder.toLowerCase())).size).toBe(5)
  // Ids with slashes or dots must stay one level below 'owners' and can't climb out of it.
  for (const folder of folders) expect(path.dirname(folder)).toBe(path.join(userData, 'owners'))
  expect(() => accounts.ownerScopedUserDataPath('libraries')).toThrow()
  accounts.commitActiveAppSession('cloud', 'anna')
  expect(accounts.ownerScopedUserDataPath('libraries')).toBe(path.join(accounts.ownerDir('anna'), 'libraries'))
})

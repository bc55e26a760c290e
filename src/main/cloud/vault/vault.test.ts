/*
 * Checks the vault on real files in a fresh user data folder for each test, with encryption that
 * can be switched off. Helpers store accounts, log them out and list what is left, so that most
 * checks look at the result after it has gone through the files. Failures are brought about by
 * overriding single methods of the store, by writing an unreadable text or by opening a passive
 * instance. The last test works on a plain vault object without files.
 */
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { createAccounts, type Secrets } from '../../accounts'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import type { Membership, ResourcePair } from '../accountService/answers'
import { createPersistedSession } from './persistedSession'
import { emptyVault } from './records'
import { bindResourcePairToSavedAccount, replaceResourceSessionIfCurrent } from './rotation'
import {
  removeLoggedOutVaultAccount,
  savedAccountSummaries,
  writePassportSessionToVault,
  writeResourceSessionToVault,
} from './vaultChanges'
import { createVaultFiles, type VaultFiles } from './vaultFiles'

const TOMBSTONES = 'auth_account_logout_tombstones'
const silent = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
const encryption = makeEncryption()
let secrets: Secrets
let files: VaultFiles
let userDataDir: string

/**
 * Opens another instance on the same data. `changed` overrides single store methods; the rest go
 * to the real ones.
 */
const open = (changed: Partial<Secrets> = {}, passive = false) =>
  createVaultFiles({
    secrets: { ...secrets, ...changed },
    lockPath: path.join(userDataDir, 'vault.lock'),
    ...{ passive, log: silent, now: () => 5 },
  })

beforeEach(() => {
  // The encryption is shared by all tests, so a test that fails while it is off must not spoil the
  // next one.
  encryption.available = true
  userDataDir = makeUserData()
  secrets = createAccounts({ userDataDir, encryption }).secrets
  files = open()
})

const member = (id: string, displayName = id): Membership => ({
  ...{ id, displayName, passportId: 'p', email: null, avatarUrl: null, kind: 'personal', role: 'owner' },
  ...{ orgId: null, orgName: null, orgLogoUrl: null },
})
const pair = (id: string, refreshToken = `token of ${id}`): ResourcePair => ({
  ...{ accessToken: 'a', expiresIn: 60, refreshToken, membership: member(id) },
})
const store = (...ids: string[]) =>
  files.mutateVault((vault) => {
    // Each write makes its account the active one, so `store('a', 'b')` leaves 'global:b' active.
    for (const id of ids) writeResourceSessionToVault(vault, pair(id), 'global', 'p', { now: 1 })
    const memberships = ids.map((id) => member(id))
    writePassportSessionToVault(vault, { realm: 'global', passportId: 'p', accountRefreshToken: 'r', memberships })
  })
const logOut = (id: string) =>
  files.mutateVault((vault) =>
    removeLoggedOutVaultAccount(vault, { accountKey: `global:${id}`, realm: 'global', passportId: 'p' }),
  )
/**
 * No account counts as current here, so the order comes from last use and then from the name.
 */
const keysOf = (of = files) =>
  savedAccountSummaries(of.readVault() ?? emptyVault(), null).map((one) => one.membershipId)

test('a person is given back for the service to forget once none of their accounts is used here', async () => {
  await store('a', 'b')
  // 'b' still uses the passport, so there is nothing to end yet; only the logout of 'b' gives the
  // passport back.
  expect(await logOut('a')).toBeNull()
  expect(keysOf()).toEqual(['b'])
  expect(await logOut('b')).toMatchObject({ passportId: 'p', accountRefreshToken: 'r' })
  expect(files.readVault()).toMatchObject({ activeAccountKey: null, resources: {}, passports: {} })
})

test('a write that fails leaves the logged-out accounts as they were, byte for byte', async () => {
  await store('a', 'b')
  await logOut('a')
  const before = secrets.readAtomicSafeCiphertext(TOMBSTONES)
  // Only the list of logged-out accounts can be written. It is written before the vault, so it
  // already names 'b' when the vault write fails and has to be put back.
  const onFullDisk = open({ writeAtomicSafe: (key, text) => key === TOMBSTONES && secrets.writeAtomicSafe(key, text) })
  const failing = onFullDisk.mutateVault((vault) => {
    vault.loggedOutAccountKeys.push('global:b')
  })
  await expect(failing).rejects.toMatchObject({ code: 'CREDENTIAL_STORE_UNAVAILABLE' })
  // Without this, the next check would also pass if there had been no list at all.
  expect(before).not.toBeNull()
  expect(secrets.readAtomicSafeCiphertext(TOMBSTONES)).toBe(before)
  expect(keysOf()).toEqual(['b'])
})

test('with a list of logged-out accounts that can’t be read, none of them comes back', async () => {
  await store('a', 'b', 'c')
  await logOut('a')
  secrets.writeAtomicSafeCiphertext(TOMBSTONES, 'Z2FyYmxlZA==')
  // An ordinary change stops before it writes anything, since it would replace a list whose
  // content it doesn't know.
  await expect(store('c')).rejects.toMatchObject({ code: 'CREDENTIAL_STORE_UNAVAILABLE' })
  expect(secrets.readAtomicSafeCiphertext(TOMBSTONES)).toBe('Z2FyYmxlZA==')
  // The vault has its own note that 'a' is logged out. The new list is made of that and 'b', after
  // the unreadable one has been copied aside.
  await files.persistLogoutTombstoneOnly('global:b')
  // The vault still holds a session of 'b'; reading drops it because of the list.
  expect(keysOf()).toEqual(['c'])
  expect(secrets.readAtomicSafeCiphertext(`${TOMBSTONES}_unreadable`)).toBe('Z2FyYmxlZA==')
})

test('while nothing can be deciphered nothing is replaced either, not even by a fresh sign-in', async () => {
  await store('a')
  encryption.available = false
  // With false the unreadable vault itself stops the change. With true it is the copy that fails,
  // as none is made while encryption is unavailable.
  for (const replaceUnreadable of [false, true]) {
    const change = files.mutateVault(() => {}, { replaceUnreadable })
    await expect(change).rejects.toMatchObject({ code: 'CREDENTIAL_STORE_UNAVAILABLE' })
  }
  encryption.available = true
  expect(keysOf()).toEqual(['a'])
})

test('a rotated token replaces only the one that it follows', async () => {
  await store('a')
  const rotate = (expectedRefreshToken: string, refreshToken: string, accountKey = 'global:a') =>
    replaceResourceSessionIfCurrent(files, {
      ...{ accountKey, expectedRefreshToken, pair: pair('a', refreshToken), realm: 'global', passportId: 'p' },
    })
  expect(await rotate('token of a', 'second')).toBe('stored')
  // The stored token is 'second' by now, so an answer to the first one comes too late.
  expect(await rotate('token of a', 'late')).toBe('stale')
  expect(await rotate('token of b', 'lost', 'global:b')).toBe('missing')
  expect(files.readVault()?.resources['global:a']?.refreshToken).toBe('second')
  expect(() => bindResourcePairToSavedAccount(pair('b'), 'global', { membershipId: 'a', passportId: 'p' })).toThrow(
    expect.objectContaining({ code: 'INVALID_RESPONSE', status: 502 }),
  )
})

test('older versions find the token of the moment where they keep one, and nothing after a sign-out', async () => {
  const session = createPersistedSession({ secrets, files, buildRealm: 'global', log: silent })
  await store('a')
  expect(await session.reconcileDesktopActiveAuthSession()).toMatchObject({ accountKey: 'global:a' })
  session.mirror('second', 'global')
  // Mirroring follows an older file but doesn't create one.
  expect(secrets.isPersistedSecretAbsent('resource_refresh_token')).toBe(true)
  // Stands in for an older version that keeps its own file.
  secrets.writeSafe('resource_refresh_token', 'token of a')
  session.mirror('of the other realm', 'cn')
  // The record has moved to the other realm, but the older file keeps its token.
  expect(secrets.readSafe('resource_refresh_token')).toBe('token of a')
  session.mirror('third', 'global')
  expect(secrets.readSafe('resource_refresh_token')).toBe('third')
  expect(secrets.readSafe('auth_session')).toBe(JSON.stringify({ version: 1, realm: 'global', refreshToken: 'third' }))
  // Clearing leaves a readable vault with nobody active, which is what lets the reconciling below
  // remove the files.
  await files.clearAuthAccountVault(
    () => {},
    () => {},
  )
  expect(await session.reconcileDesktopActiveAuthSession()).toBeNull()
  for (const key of ['auth_session', 'resource_refresh_token']) expect(secrets.isPersistedSecretAbsent(key)).toBe(true)
})

test('a second instance on the same data looks and changes nothing', async () => {
  await store('a')
  const passive = open({}, true)
  // The refusal comes before the lock is tried; reading needs no lock and still works.
  await expect(passive.mutateVault(() => {})).rejects.toMatchObject({ code: 'PASSIVE_AUTH_MUTATION_BLOCKED' })
  expect(keysOf(passive)).toEqual(['a'])
})

test('saved accounts: the current one first, then by last use, then by name', () => {
  const vault = emptyVault()
  for (const [id, now] of [
    ['used', 9],
    ['current', 1],
    ['same b', 5],
    ['same a', 5],
  ] as const) {
    // Every write makes its account active, yet the order below depends on the key handed to
    // `savedAccountSummaries`, not on the active one.
    writeResourceSessionToVault(vault, pair(id), 'global', 'p', { now })
  }
  // A membership without a session counts as last used at 0 and so comes last.
  writePassportSessionToVault(vault, {
    ...{ realm: 'global', passportId: 'p', accountRefreshToken: 'r', memberships: [member('never used here')] },
  })
  expect(savedAccountSummaries(vault, 'global:current').map(({ displayName }) => displayName)).toEqual([
    ...['current', 'used', 'same a', 'same b', 'never used here'],
  ])
})

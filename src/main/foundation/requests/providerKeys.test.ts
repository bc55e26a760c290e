/*
 * Runs the provider key handlers against real accounts in a temporary user data folder. The router
 * given here only keeps the handlers in ask, so that the tests call them directly. Each change of
 * a key first writes and then runs followKey, which a test can make throw to force the way back.
 * All of this is built anew before each test, so no stored key carries over.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { providerKeyChannels } from '@marnu/maker-shared/channels'
import { beforeEach, expect, test } from 'vitest'
import { AUTH_ACCOUNT_VAULT_KEY, AUTH_SESSION_KEY, createAccounts } from '../../accounts'
import { makeEncryption, makeUserData } from '../../accounts/testAccounts'
import type { Caller, HandlersOf, Router } from '../router'
import { registerProviderKeyRequests } from './providerKeys'

let ask: HandlersOf<typeof providerKeyChannels>
let folder: string
let encryption: ReturnType<typeof makeEncryption>
let accounts: ReturnType<typeof createAccounts>
let followKey: (providerId: string) => void
const page = {} as Caller

beforeEach(() => {
  const userDataDir = makeUserData()
  folder = path.join(userDataDir, 'safe-storage')
  encryption = makeEncryption()
  accounts = createAccounts({ userDataDir, encryption })
  // Keys are stored per owner, and a key without an owner has no file, so a session has to exist
  // before the first request.
  accounts.commitVolatileAppSession('local')
  followKey = () => {}
  registerProviderKeyRequests({
    router: {
      serve(_: unknown, handlers: unknown) {
        ask = handlers as typeof ask
      },
    } as unknown as Router,
    secrets: accounts.secrets,
    async whileKeyChanges(providerId, change) {
      // The write comes first, so a throwing followKey fails a change that has already reached the
      // disk.
      await change()
      followKey(providerId)
    },
    log: { warn() {}, error() {} },
  })
})

test('a page reads the keys of providers that it has stored, and no other secret of the app', async () => {
  const { secrets } = accounts
  // These secrets really exist. A null below therefore means that the name was refused, not that
  // nothing was stored.
  for (const key of [AUTH_SESSION_KEY, AUTH_ACCOUNT_VAULT_KEY]) secrets.writeSafe(key, 'token')
  secrets.genericOAuthSecretIo.write('openai', 'token')
  secrets.storeGhostSecret('g', 'k', 'secret of a ghost')
  const others = [AUTH_SESSION_KEY, AUTH_ACCOUNT_VAULT_KEY, 'provider_oauth_openai', 'ghost_secret_g_k', '../x', 5]
  for (const key of others) {
    expect(await ask.safeStorageRead(page, key)).toBeNull()
    expect(await ask.safeStorageStore(page, key, 'mine')).toBe(false)
    expect(await ask.safeStorageRemove(page, key)).toEqual({ success: false, error: 'invalid key' })
  }
  // The refused store and remove have left the token as it was.
  expect(secrets.readSafe(AUTH_SESSION_KEY)).toBe('token')

  for (const key of ['api_key', 'provider_key_mistral', 'custom_provider_key_mine_codex']) {
    expect(await ask.safeStorageStore(page, key, 'sk-1')).toBe(true)
    // That of the gateway can have come with the account.
    expect(await ask.safeStorageRead(page, key)).toBe(key === 'api_key' ? null : 'sk-1')
    expect(await ask.safeStorageRemove(page, key)).toEqual({ success: true })
    // Removing a key that is already gone succeeds too.
    expect(await ask.safeStorageRemove(page, key)).toEqual({ success: true })
    expect(await ask.safeStorageRead(page, key)).toBeNull()
  }
})

test('a key that those who use it can not follow is the old one again, to the byte', async () => {
  await ask.safeStorageStore(page, 'api_key', 'old')
  // Reads the files as they lie on disk, still encrypted. Comparing decrypted values would not
  // show whether the old key was put back or encrypted once more.
  const content = () => fs.readdirSync(folder).map((name) => fs.readFileSync(path.join(folder, name), 'utf8'))
  const before = content()
  followKey = () => {
    throw new Error('the agent does not start again')
  }
  expect(await ask.safeStorageStore(page, 'api_key', 'new')).toBe(false)
  expect(content()).toEqual(before)
  // Any failure whose code is not CREDENTIAL_STORE_UNAVAILABLE is reported this way, and the plain
  // error above has no such code.
  expect(await ask.safeStorageRemove(page, 'api_key')).toEqual({ success: false, error: 'codex_restart_failed' })
  expect(content()).toEqual(before)
  // This key had no former value, so the way back is to remove the new file. The folder then holds
  // just the old api_key again.
  expect(await ask.safeStorageStore(page, 'provider_key_mistral', 'new')).toBe(false)
  expect(content()).toEqual(before)
})

test('without encryption nothing is stored, and only the key of an own provider says why it is missing', async () => {
  encryption.available = false
  expect(await ask.safeStorageStore(page, 'api_key', 'new')).toBe(false)
  // Encryption is checked before any write, so not even the folder has been made.
  expect(fs.existsSync(folder)).toBe(false)
  // The gateway's key gives null before encryption is looked at, so it never says why.
  expect(ask.safeStorageRead(page, 'api_key')).toBeNull()
  const own = 'custom_provider_key_mine_pi'
  // The read handler is not async: it throws at once, and a check for a rejected promise would not
  // catch that.
  expect(() => ask.safeStorageRead(page, own)).toThrow('custom provider credential is unavailable')
  encryption.available = true
  await ask.safeStorageStore(page, own, 'x')
  // The file is there but can't be decrypted. That differs from a missing file, for which even an
  // own provider's key reads as null.
  for (const name of fs.readdirSync(folder)) fs.writeFileSync(path.join(folder, name), 'broken')
  expect(() => ask.safeStorageRead(page, own)).toThrow('custom provider credential is unreadable')
})

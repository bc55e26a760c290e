/*
 * Exercises the secret store through `createAccounts`, with real files in a temporary folder and a
 * real cipher. Every test begins with a new folder, a new encryption and the local owner, so
 * nothing carries over. Failures are brought about by changing `encryption` or the files on disk,
 * and owners change through volatile commits. `write` and `read` take a logical key of the active
 * owner, while `writeSafe` and `readSafe` take the physical key as it stands.
 */
import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, describe, expect, test } from 'vitest'
import { type Accounts, createAccounts, type Secrets, UNRECOVERABLE_PROVIDER_CREDENTIAL } from '..'
import { makeEncryption, makeUserData } from '../testAccounts'

let userData: string
let folder: string
let accounts: Accounts
let secrets: Secrets
let encryption: ReturnType<typeof makeEncryption>

beforeEach(() => {
  userData = makeUserData()
  folder = path.join(userData, 'safe-storage')
  encryption = makeEncryption()
  accounts = createAccounts({ userDataDir: userData, encryption })
  // An owner has to be active before `write` can store anything.
  accounts.commitVolatileAppSession('local')
  secrets = accounts.secrets
})

const files = () => (fs.existsSync(folder) ? fs.readdirSync(folder) : [])
/**
 * Leaves out the escaping of file names, so it fits only keys of plain letters, digits and
 * underscores.
 */
const fileOf = (key: string) => path.join(folder, `${secrets.resolveOwnerScopedSecretStorageKey(key)}.enc`)

test('a secret lies enciphered in a private file of its owner and is gone for every other one', () => {
  expect(secrets.write('api_key', 'sk-geheim')).toBe(true)
  // The hyphen of `sk-geheim` lies outside this alphabet, so the plain text could not match.
  expect(fs.readFileSync(fileOf('api_key'), 'utf8')).toMatch(/^[A-Za-z0-9+/]+=*$/)
  expect(fs.statSync(fileOf('api_key')).mode & 0o777).toBe(0o600)
  accounts.commitVolatileAppSession('cloud', 'anna')
  expect([secrets.read('api_key'), secrets.list()]).toEqual([null, []])
  // Anna's removal reaches only her own namespace; the local owner must find his secret again
  // below.
  secrets.remove('api_key')
  accounts.commitVolatileAppSession('local')
  expect([secrets.read('api_key'), secrets.list()]).toEqual(['sk-geheim', ['api_key']])
  secrets.remove('api_key')
  // The second call shows that removing a missing secret is no error.
  secrets.remove('api_key')
  expect([secrets.read('api_key'), files()]).toEqual([null, []])
})

test('a new value replaces the file as a whole, and a failed write keeps the old one', () => {
  secrets.write('api_key', 'old')
  // An open descriptor stays with the old file when a new one takes over its name. Had the new
  // value been written into the same file, `reader` would show it.
  const reader = fs.openSync(fileOf('api_key'), 'r')
  const before = fs.readFileSync(fileOf('api_key'), 'utf8')
  secrets.write('api_key', 'new')
  expect(fs.readFileSync(reader, 'utf8')).toBe(before)
  fs.closeSync(reader)
  // Fails while enciphering, before the file is touched, so the old value stays and no second file
  // appears.
  encryption.encrypt = () => {
    throw new Error('key store closed')
  }
  expect(secrets.write('api_key', 'newer')).toBe(false)
  expect([secrets.read('api_key'), files().length]).toEqual(['new', 1])
})

test.each(['../../outside', '/etc/passwd', '..', 'a\\b', 'with:colon', 'käse %2F', 'nul\0byte'])(
  'the key %j names a file inside the folder and comes back from the list',
  (key) => {
    expect(secrets.write(key, 'value')).toBe(true)
    // The same text as a physical key makes a second file without an owner's prefix, which `list`
    // must not show.
    expect(secrets.writeSafe(key, 'global')).toBe(true)
    expect([secrets.read(key), secrets.readSafe(key), secrets.list()]).toEqual(['value', 'global', [key]])
    expect(files()).toHaveLength(2)
    expect(fs.readdirSync(userData)).toEqual(['safe-storage'])
  },
)

// A lone surrogate has no encoding, and 300 letters exceed the limit of 200 for a file name.
test.each(['', '\ud800', 'x'.repeat(300)])('the key %j can hold no secret', (key) => {
  expect([secrets.writeSafe(key, 'value'), secrets.readSafe(key), secrets.prepareSecretPath(key)]).toEqual([
    false,
    null,
    null,
  ])
})

test('without encryption nothing is written, and an edit learns why', () => {
  secrets.storeCustomProviderKey('mine', 'pi', 'key')
  const before = files()
  encryption.available = false
  expect([secrets.write('new', 'x'), secrets.writeAtomicSafe('new', 'x'), secrets.read('api_key')]).toEqual([
    false,
    false,
    null,
  ])
  expect(files()).toEqual(before)
  // The key is still on disk. Routing may treat it as none, but an edit must not take it for
  // missing and gets an error instead.
  expect(secrets.readCustomProviderKey('mine', 'pi')).toBeNull()
  expect(() => secrets.readCustomProviderKeyForMutation('mine', 'pi')).toThrow('encryption is unavailable')
})

test('the backup of an interrupted replacement is read, and removed with the secret', () => {
  secrets.writeAtomicSafe('vault', 'accounts')
  // Imitates a replacement that stopped after the old file was set aside and before the new one
  // stood in its place.
  fs.renameSync(path.join(folder, 'vault.enc'), path.join(folder, 'vault.enc.bak'))
  expect(secrets.readAtomicSafe('vault')).toBe('accounts')
  // The plain check looks at the main file alone, the atomic one at the backup as well.
  expect([secrets.isPersistedSecretAbsent('vault'), secrets.isAtomicPersistedSecretAbsent('vault')]).toEqual([
    true,
    false,
  ])
  secrets.removeAtomicSafeOrThrow('vault')
  expect(files()).toEqual([])
  // A folder under the file's name makes the removal fail, as it isn't recursive.
  fs.mkdirSync(path.join(folder, 'vault.enc'))
  expect(() => secrets.removeAtomicSafeOrThrow('vault')).toThrow('Could not clear saved account credentials')
})

test('a conditional removal spares what another process has stored meanwhile', () => {
  secrets.writeSafe('token', 'mine')
  expect(secrets.removeSafeIfUnchanged('token', 'other')).toBe('changed')
  const decrypt = encryption.decrypt
  // Stores a newer value in the middle of the comparison: this runs inside `readSafe`, after the
  // first identity was taken. The text it answers is still `mine`, so only the second look at the
  // file can notice the change. The former function is put back first, so that this happens once.
  encryption.decrypt = (bytes) => {
    const text = decrypt.call(encryption, bytes)
    encryption.decrypt = decrypt
    secrets.writeSafe('token', 'newer')
    return text
  }
  expect(secrets.removeSafeIfUnchanged('token', 'mine')).toBe('changed')
  expect(secrets.readSafe('token')).toBe('newer')
  expect(secrets.removeSafeIfUnchanged('token', 'newer')).toBe('deleted')
  expect(secrets.removeSafeIfUnchanged('token', 'newer')).toBe('deleted')
})

describe('provider credentials', () => {
  test('an edit tells missing, unreadable and undecipherable apart; routing just finds none', () => {
    expect(secrets.readCustomProviderKeyForMutation('mine', 'pi')).toBeNull()
    secrets.storeCustomProviderKey('mine', 'pi', 'key')
    secrets.genericOAuthSecretIo.write('xai', '{}')
    // The paths are worked out while the local owner is active, as `fileOf` depends on the
    // session.
    const [key, oauth] = ['custom_provider_key_mine_pi', 'provider_oauth_xai'].map(fileOf)
    expect(secrets.readCustomProviderKeyForMutation('mine', 'pi')).toBe('key')
    // Node's base64 decoder skips the stars and spaces and makes six bytes of `nobase64`, so the
    // failure comes from the cipher and not from the decoding.
    for (const file of [key, oauth]) fs.writeFileSync(file ?? '', '*** no base64 ***')
    expect(secrets.readCustomProviderKeyForMutation('mine', 'pi')).toBe(UNRECOVERABLE_PROVIDER_CREDENTIAL)
    expect(() => secrets.genericOAuthSecretIo.readStrict('xai')).toThrow('existing OAuth credential is unreadable')
    expect(secrets.readCustomProviderKey('mine', 'pi')).toBeNull()
    fs.rmSync(key ?? '')
    // Reading a folder fails with a code other than ENOENT, so the secret counts as unreadable and
    // not as missing.
    fs.mkdirSync(key ?? '')
    expect(() => secrets.readCustomProviderKeyForMutation('mine', 'pi')).toThrow('credential is unreadable')
    // The folder still lies there, but the owner is tested before the file, so the message is
    // another one.
    accounts.commitVolatileAppSession('signed-out')
    expect(() => secrets.readCustomProviderKeyForMutation('mine', 'pi')).toThrow('owner is unavailable')
  })

  test('the provider registry says where a key lies', () => {
    secrets.storeCustomProviderKey('stored', 'pi', 'runtime key')
    // Both ids lead to `stored`, where a key exists. For `byok` the own key counts even though it
    // is null, so the stored one must not show through.
    secrets.customProviderSource.set((id) =>
      id === 'byok' ? { storedId: 'stored', ownKey: { value: null } } : { storedId: 'stored' },
    )
    expect(['custom:stored', 'byok'].map((id) => secrets.readCustomProviderKey(id, 'pi'))).toEqual([
      'runtime key',
      null,
    ])
  })

  test.each([
    ['{"x-team":"a"}', { 'x-team': 'a' }],
    ['[]', UNRECOVERABLE_PROVIDER_CREDENTIAL],
    ['{"":"a"}', UNRECOVERABLE_PROVIDER_CREDENTIAL],
    ['{"a":1}', UNRECOVERABLE_PROVIDER_CREDENTIAL],
  ])('stored headers %s', (text, expected) => {
    // Written as raw text, since `storeCustomProviderHeaders` would take an object and could not
    // plant a wrong shape.
    secrets.write('custom_provider_headers_mine_pi', text)
    expect(secrets.readCustomProviderHeadersForMutation('mine', 'pi')).toEqual(expected)
    expect(secrets.readCustomProviderHeaders('mine', 'pi')).toEqual(typeof expected === 'symbol' ? null : expected)
  })
})

test('ghost secrets: the tail follows the value, and removing one ghost spares the others', () => {
  const long = 'token-with-many-characters'
  secrets.storeGhostSecret('mail', 'token', long)
  // `mail` is the beginning of `mailbox`, so a removal that went by the bare id would take both.
  secrets.storeGhostSecret('mailbox', 'token', long)
  expect(secrets.readGhostSecretTail('mail', 'token')).toBe('ters')
  // The tail must come out the same without this entry.
  secrets.remove('ghost_hint_mail_token')
  expect(secrets.readGhostSecretTail('mail', 'token')).toBe('ters')
  // Four of these five characters would give nearly the whole value away, so there must be no
  // tail, nor the one of the former value.
  secrets.storeGhostSecret('mail', 'token', 'short')
  expect(secrets.readGhostSecretTail('mail', 'token')).toBeNull()
  expect(secrets.readGhostSecretStrict('mail', 'token')).toBe('short')
  secrets.removeGhostSecrets('mail')
  expect(secrets.readGhostSecretStrict('mail', 'token')).toBeNull()
  expect(secrets.readGhostSecretStrict('mailbox', 'token')).toBe(long)
})

describe('companion secrets', () => {
  const key = `bot_environment_${'a1'.repeat(32)}`

  // The second text is exactly 65536 units long. In the third the emoji takes units 65535 and
  // 65536, so a cut after 65536 units would split it in two.
  test.each(['', 'x'.repeat(64 * 1024), `${'x'.repeat(64 * 1024 - 1)}😀 and more`])('round trip', async (text) => {
    const file = path.join(userData, 'bots', 'secret')
    const { assertOwner } = secrets.companionSecretScope(key)
    await secrets.writeChunkedSecret(file, key, text, assertOwner)
    expect(await secrets.readChunkedSecret(file, key)).toBe(text)
    expect(fs.readdirSync(path.dirname(file))).toEqual(['secret'])
    expect(fs.statSync(file).mode & 0o777).toBe(0o600)
    // Only the first pair changes, which leaves a well-formed key, but not the one under which the
    // file was written.
    await expect(secrets.readChunkedSecret(file, key.replace('a1', 'b2'))).rejects.toThrow('damaged')
    const lines = fs.readFileSync(file, 'utf8').split('\n')
    // Cuts off the end and closes the rest with a line break again: a file that stops at the
    // border of a line must be noticed too.
    fs.writeFileSync(file, [...lines.slice(0, -2), ''].join('\n'))
    await expect(secrets.readChunkedSecret(file, key)).rejects.toThrow('damaged')
  })

  test('an owner change in the middle keeps the former file', async () => {
    const file = path.join(userData, 'secret')
    await secrets.writeChunkedSecret(file, key, 'old', secrets.companionSecretScope(key).assertOwner)
    const { assertOwner } = secrets.companionSecretScope(key)
    // Not awaited, so that the owner changes while the write is still under way.
    const writing = secrets.writeChunkedSecret(file, key, 'new', assertOwner)
    // It is the local owner again, but the forced commit must end the earlier scope all the same.
    accounts.commitVolatileAppSession('local', undefined, true)
    await expect(writing).rejects.toThrow('Companion credential owner changed')
    expect(await secrets.readChunkedSecret(file, key)).toBe('old')
    expect(fs.readdirSync(userData)).toEqual(['secret'])
  })

  // One digit short, upper case, and a line break at the end.
  test.each([key.slice(0, -1), key.toUpperCase(), `${key}\n`])('%j is no companion key', (wrong) => {
    expect(() => secrets.companionSecretScope(wrong)).toThrow('Invalid companion secret key')
  })
})

test('secrets from before owners had a namespace go to the owner with the claim, whose own copy wins', () => {
  // `auth_session` is no provider secret, so the migration has to leave it where it is.
  for (const key of ['api_key', 'provider_key_openai', 'auth_session']) secrets.writeSafe(key, `old ${key}`)
  accounts.commitVolatileAppSession('cloud', 'anna')
  secrets.write('api_key', 'new')
  // Comes before anybody has a claim and must move nothing.
  secrets.migrateLegacySecretsForCloudOwner('anna')
  expect(secrets.read('provider_key_openai')).toBeNull()
  secrets.hasLegacyOwnerNamespaceClaim.set(() => true)
  secrets.migrateLegacySecretsForCloudOwner('anna')
  expect(secrets.read('api_key')).toBe('new')
  expect(secrets.read('provider_key_openai')).toBe('old provider_key_openai')
  expect([secrets.readSafe('api_key'), secrets.readSafe('auth_session')]).toEqual([null, 'old auth_session'])
  // The hook now says yes to every owner, but the marker already names Anna, so Bert must not get
  // this key.
  secrets.writeSafe('api_key', 'planted later')
  accounts.commitVolatileAppSession('cloud', 'bert')
  secrets.migrateLegacySecretsForCloudOwner('bert')
  expect(secrets.read('api_key')).toBeNull()
})

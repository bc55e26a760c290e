/*
 * Starts the encryption again and again on one folder, with key stores that work, refuse, stay
 * silent or are missing, and checks where the key ends up. A second start with the same root
 * stands for a restart of the app: it finds the key file and the remembered choice of the first.
 * The log is collected as lines of level and text, because some outcomes differ only in what is
 * told. Folder and log are new for each test.
 */
import { chmod, mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder, testDeps } from './desktop.testing'
import { createEncryption, DISABLE_ENCRYPTION } from './encryption'
import type { KeyStore } from './keyStore'

let root: string
let logged: string[]
beforeEach(async () => {
  root = await temporaryFolder()
  logged = []
})
afterEach(() => rm(root, { recursive: true }))

const storedKey = Buffer.alloc(32, 7)
const absent: KeyStore = { isOffered: async () => false, readOrCreateKey: () => Promise.reject(new Error('absent')) }
const working: KeyStore = { isOffered: async () => true, readOrCreateKey: async () => storedKey }
const refusing: KeyStore = { ...working, readOrCreateKey: () => Promise.reject(new Error('refused')) }
/**
 * Never settles, so only the time limit ends the wait.
 */
const silent: KeyStore = { ...working, readOrCreateKey: () => new Promise(() => {}) }
/**
 * Null means that nobody could be asked, unlike the false of a desktop that has no store.
 */
const withoutBus: KeyStore = { ...refusing, isOffered: async () => null }

const keyFile = () => path.join(root, 'config/Marnu.key')
/**
 * The limit of 50 milliseconds keeps the cases with a silent store short.
 */
const start = (keyStore: KeyStore, env: Record<string, string> = {}) =>
  createEncryption(testDeps({ root, env, log: (level, text) => logged.push(`${level}: ${text}`) }), keyStore, 50)

test('a text survives a restart, and changed bytes are refused', async () => {
  // Umlaut, emoji and a zero character show that the text isn't cut or changed on its way through
  // bytes.
  const text = 'Schlüssel 🔑 \0 of any kind'
  const bytes = (await start(absent)).encrypt(text)
  const again = await start(absent)
  expect(again.decrypt(bytes)).toBe(text)
  expect(again.decrypt(again.encrypt(''))).toBe('')
  expect(Buffer.from(bytes).includes('Schl')).toBe(false)
  for (const position of [0, 1, 13, bytes.length - 1]) {
    const changed = Uint8Array.from(bytes)
    // Flips a single bit, which has to be enough for a refusal.
    changed[position] = (changed[position] ?? 0) ^ 1
    expect(() => again.decrypt(changed)).toThrow()
  }
  expect(() => again.decrypt(new Uint8Array())).toThrow()
})

test.each([
  { name: 'a working store', first: working, home: 'os-key-store' },
  { name: 'no store', first: absent, home: 'key-file' },
  { name: 'no bus', first: withoutBus, home: 'key-file' },
  { name: 'a store that refuses', first: refusing, home: 'key-file' },
  { name: 'a store that never answers', first: silent, home: 'key-file' },
  // The file was chosen first: the store must not take over.
  { name: 'a store that came later', first: absent, later: working, home: 'key-file' },
  // Secrets wait for their key; a second key would hide them.
  { name: 'a store that refuses later', first: working, later: refusing, home: 'unavailable' },
  { name: 'a bus that is missing later', first: working, later: withoutBus, home: 'unavailable' },
  {
    name: 'a desktop without its earlier store',
    first: working,
    later: absent,
    home: 'key-file',
    says: /error:.*no key store/,
  },
])('the key lives in $home with $name', async ({ first, later, home, says }) => {
  let encryption = await start(first)
  // Finds what the first start wrote down, and this decides whether another home may be taken.
  if (later) encryption = await start(later)
  expect([encryption.keyHome, encryption.isAvailable()]).toEqual([home, home !== 'unavailable'])
  if (home === 'unavailable') expect(() => encryption.encrypt('x')).toThrow('not available')
  if (says) expect(logged.join('\n')).toMatch(says)
})

test('a store that the user opens late brings the secrets back', async () => {
  const bytes = (await start(working)).encrypt('secret')
  // Replaced by the resolve function of the promise below, so that calling it plays the user who
  // unlocks the store after the limit has passed.
  let open = (_key: Uint8Array) => {}
  const locked: KeyStore = { ...working, readOrCreateKey: () => new Promise((resolve) => (open = resolve)) }
  const encryption = await start(locked)
  expect(encryption.isAvailable()).toBe(false)
  open(storedKey)
  // The late key is taken up in a promise callback, so it isn't there yet right after the call.
  await vi.waitFor(() => expect(encryption.decrypt(bytes)).toBe('secret'))
})

test('processes that start together agree on one private key file', async () => {
  const all = await Promise.all(Array.from({ length: 12 }, () => start(absent)))
  const bytes = all[0]?.encrypt('shared') ?? new Uint8Array()
  expect(all.map((one) => one.decrypt(bytes))).toEqual(all.map(() => 'shared'))
  expect((await stat(keyFile())).mode & 0o777).toBe(0o600)
  // Nothing but the key may remain, so files made on the way by the twelve starts must be gone.
  expect(await readdir(path.dirname(keyFile()))).toEqual(['Marnu.key'])
})

test('a key file that is no key stays as it is', async () => {
  await mkdir(path.dirname(keyFile()))
  await writeFile(keyFile(), 'half a key')
  // The mode is that of a real key file, so only the content is different.
  await chmod(keyFile(), 0o600)
  expect((await start(absent)).keyHome).toBe('unavailable')
  expect(await readFile(keyFile(), 'utf8')).toBe('half a key')
  expect(logged.join('\n')).toContain('error: nothing can be encrypted')
})

test('a lost key file is told, and the switch for tests turns everything off', async () => {
  await start(absent)
  // The choice with the mark of the old key remains. The next start makes a new key, sees that the
  // marks differ and says so.
  await rm(keyFile())
  expect((await start(absent)).isAvailable()).toBe(true)
  expect(logged.join('\n')).toContain('earlier secrets are not readable')
  expect((await start(working, { [DISABLE_ENCRYPTION]: '1' })).isAvailable()).toBe(false)
})

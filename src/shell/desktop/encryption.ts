/*
 * Finds the one key for the app's secrets at the start, and seals and unseals texts with it
 * afterwards. The rule behind the search is that a key must not silently be replaced by another
 * while earlier secrets depend on it. So the first home that works is written to the user data,
 * and later starts go by this choice. When the remembered store doesn't give its key, encryption
 * stays unavailable, though the key may still arrive later. Creation doesn't fail for lack of a
 * key: problems are logged, and encrypt and decrypt throw.
 */
import { createHash } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { replaceFileDurably } from '@marnu/host-files/durableFiles'
import type { StringEncryption } from '../types'
import { seal, unseal } from './cipher'
import { readOrCreateKeyFile } from './keyFile'
import type { KeyStore } from './keyStore'
import type { DesktopDeps } from './types'

/** Set to "1", nothing can be encrypted: for tests of what the app does then. */
export const DISABLE_ENCRYPTION = 'TOVRA_DISABLE_ENCRYPTION'

export interface Encryption extends StringEncryption {
  dispose(): void
}

type KeyHome = Exclude<StringEncryption['keyHome'], 'unavailable'>

/** What the user data remembers, so that its secrets stay readable: where their key lives, and a mark of the key. */
interface Choice {
  readonly keyHome: KeyHome
  /**
   * Tells a changed key from the same one without storing the key itself.
   */
  readonly keyMark: string
}

type EncryptionDeps = Pick<DesktopDeps, 'applicationName' | 'env' | 'log'> & {
  readonly paths: Pick<DesktopDeps['paths'], 'userData' | 'config'>
}

/** Encrypts with a random key from the key store, or from a file outside the user data where there is no store. */
export async function createEncryption(
  { applicationName, env, log, paths }: EncryptionDeps,
  keyStore: KeyStore,
  storeLimitMs = 2500,
): Promise<Encryption> {
  // Null as long as there is no key. Only "use" sets it, possibly long after createEncryption has
  // returned.
  let current: { readonly home: KeyHome; readonly key: Uint8Array } | null = null
  const disposed = new AbortController()
  const choiceFile = path.join(paths.userData, 'encryption-key-home.json')
  const keyFile = path.join(paths.config, `${applicationName}.key`)

  async function use(home: KeyHome, key: Uint8Array, before: Choice | null): Promise<void> {
    // Comes before anything is written, so encryption works in this run even if the choice can't
    // be saved.
    current = { home, key }
    const keyMark = createHash('sha256').update('key mark').update(key).digest('hex').slice(0, 16)
    // Same home and same key: nothing to tell or to write.
    if (before?.keyHome === home && before.keyMark === keyMark) return
    if (before?.keyHome === home) log('error', 'the encryption key is a new one: earlier secrets are not readable')
    const place = home === 'key-file' ? `the file ${keyFile}` : "the system's key store"
    log('info', `the encryption key lives in ${place}`)
    await writeChoice(choiceFile, { keyHome: home, keyMark }).catch((error: unknown) =>
      log('warn', `the home of the encryption key was not written down: ${error}`),
    )
  }

  /** True when the question is settled: with its key, or because earlier secrets must wait for it. */
  async function tryKeyStore(before: Choice | null): Promise<boolean> {
    const offered = await keyStore.isOffered().catch(() => null)
    // Null means that the store couldn't be asked. Without an earlier choice the key file may take
    // over. With one, the reading below is still tried, and its failure keeps a second key from
    // being made.
    if (!offered && !before) return false
    if (offered === false) {
      log('error', 'this desktop has no key store any more: earlier secrets are not readable, new ones use a key file')
      return false
    }
    const abort = new AbortController()
    // Turns a failure into a value. So null from "within" can only mean that time ran out, and a
    // rejection after the limit doesn't go unhandled.
    const reading = keyStore.readOrCreateKey(AbortSignal.any([abort.signal, disposed.signal])).then(
      (key) => ({ key }),
      (error: unknown) => ({ error }),
    )
    const outcome = await within(storeLimitMs, reading)
    if (outcome && 'key' in outcome) {
      await use('os-key-store', outcome.key, before)
      return true
    }
    const reason = outcome ? String(outcome.error) : 'no answer yet'
    if (!before) {
      // The key file is used from here on, so the request to the store is withdrawn.
      abort.abort()
      log('warn', `the system's key store can't be used (${reason})`)
      return false
    }
    log('error', `nothing can be encrypted: the key is in the system's key store (${reason}). ${choiceFile} says so`)
    // The user may still be typing the password of the key store.
    if (!outcome) {
      void reading.then((late) => {
        // A late failure changes nothing, and after dispose a late key is ignored.
        if ('key' in late && !disposed.signal.aborted) return use('os-key-store', late.key, before)
      })
    }
    // True although there is no key: false would send "begin" to the key file, and its new key
    // would replace the remembered choice.
    return true
  }

  async function begin(): Promise<void> {
    if (env[DISABLE_ENCRYPTION] === '1') return log('warn', `nothing can be encrypted: ${DISABLE_ENCRYPTION} is set`)
    try {
      const before = await readChoice(choiceFile)
      // Once the file was chosen, the store isn't even asked, so one that is installed later can't
      // take over.
      if (before?.keyHome !== 'key-file' && (await tryKeyStore(before))) return
      await use('key-file', await readOrCreateKeyFile(keyFile), before)
    } catch (error) {
      log('error', `nothing can be encrypted: ${error}`)
    }
  }

  // Looked up for each call, so a key that arrives late works without a new start.
  const key = () => {
    if (!current) throw new Error('Encryption is not available')
    return current.key
  }
  await begin()
  return {
    get keyHome() {
      return current?.home ?? 'unavailable'
    },
    isAvailable: () => current !== null,
    encrypt: (text) => seal(key(), text),
    decrypt: (bytes) => unseal(key(), bytes),
    dispose: () => disposed.abort(),
  }
}

async function within<T>(limitMs: number, work: Promise<T>): Promise<T | null> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<null>((resolve) => {
    timer = setTimeout(() => resolve(null), limitMs)
  })
  // Without clearing, the timer would keep the process alive for the rest of the limit.
  return Promise.race([work, limit]).finally(() => clearTimeout(timer))
}

async function readChoice(file: string): Promise<Choice | null> {
  try {
    const value: unknown = JSON.parse(await readFile(file, 'utf8'))
    if (typeof value !== 'object' || !value || !('keyHome' in value) || !('keyMark' in value)) return null
    const { keyHome, keyMark } = value
    const known = keyHome === 'os-key-store' || keyHome === 'key-file'
    return known && typeof keyMark === 'string' ? { keyHome, keyMark } : null
  } catch {
    // Nothing chosen yet, or not readable as a choice: the search begins anew.
    return null
  }
}

async function writeChoice(file: string, choice: Choice): Promise<void> {
  // The folder may not exist yet when the app runs for the first time.
  await mkdir(path.dirname(file), { recursive: true })
  await replaceFileDurably(file, `${JSON.stringify(choice)}\n`)
}

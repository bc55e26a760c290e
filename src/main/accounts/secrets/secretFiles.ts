/*
 * Keeps secrets as base64 ciphertext, one file per key in a folder below the user data.
 * `fileNameOf` turns a key into a file name and `keyOf` turns it back; a text is enciphered first
 * and then written atomically. Raw operations such as `readCiphertext`, `removeFile` and `move`
 * throw, while most of the others run them through `lenient`, which logs a failure and answers a
 * fallback. Atomic reads also find the backup that an interrupted replacement leaves behind; plain
 * reads look at the main file alone.
 */
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import type { StringEncryption } from '../../../shell/types'
import { errorCode } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { AuthApiError } from '../authApiError'
import type { SecretFiles } from '../types'

export const SAFE_STORAGE_DIR = 'safe-storage'
const EXTENSION = '.enc'
const MAX_FILE_NAME_BYTES = 200

export interface SecretFilesOptions {
  readonly userDataDir: string
  readonly encryption: StringEncryption
  readonly log: Logger
}

export interface SecretStorage extends SecretFiles {
  /** The text of a secret's file as it lies on disk; throws ENOENT when there is none. */
  readCiphertext(key: string): string
  decipher(ciphertext: string): string
  encipher(text: string): string
  /** Removes the secret; only a missing one is no error. */
  removeFile(key: string): void
  keys(): string[]
  move(from: string, to: string): void
}

/** One enciphered file per storage key. Nothing is ever written in plain text, and no value reaches a log. */
export function createSecretFiles({ userDataDir, encryption, log }: SecretFilesOptions): SecretStorage {
  const folder = path.join(userDataDir, SAFE_STORAGE_DIR)
  const reported = new Set<string>()

  // A broken secret may be read again and again, so the same issue with the same key is logged
  // once.
  function report(issue: string, key: string, error?: unknown) {
    const id = `${issue}\n${key}`
    if (reported.has(id)) return
    // Bounds the memory; the price is that an old issue may be logged a second time.
    if (reported.size >= 500) reported.clear()
    reported.add(id)
    log.warn('credential store issue', { issue, key, code: errorCode(error) })
  }

  function pathOf(key: string): string {
    const file = storage.prepareSecretPath(key)
    if (file === null) throw new Error('this key cannot name a secret')
    return file
  }

  /** Runs one operation that answers null or false instead of failing. */
  function lenient<T>(key: string, issue: string, fallback: T, operation: () => T): T {
    try {
      return operation()
    } catch (error) {
      // A missing secret is an ordinary answer and not worth a warning.
      if (!isMissing(error)) report(issue, key, error)
      return fallback
    }
  }

  function available(key: string, operation: string): boolean {
    if (storage.isCredentialEncryptionAvailable()) return true
    report(`encryption unavailable (${operation})`, key)
    return false
  }

  function writeCiphertext(key: string, ciphertext: string) {
    // Comes before the folder is made, so that a key which can't name a file leaves nothing on
    // disk.
    const file = pathOf(key)
    fs.mkdirSync(folder, { recursive: true, mode: 0o700 })
    atomicWriteFileSync(file, ciphertext)
  }

  // A key that can't name a file counts as absent, and so does a secret of which only the backup
  // is left.
  const isAbsent = (key: string) => {
    const file = storage.prepareSecretPath(key)
    return file === null || !fs.existsSync(file)
  }

  const storage: SecretStorage = {
    isCredentialEncryptionAvailable() {
      const works = encryption.isAvailable()
      // This id has no line break, so it can't meet one that `report` has built.
      if (!works && !reported.has('backend')) {
        reported.add('backend')
        log.warn('credential encryption backend unavailable', { keyHome: encryption.keyHome })
      }
      return works
    },
    prepareSecretPath(key) {
      const name = fileNameOf(key)
      return name === null ? null : path.join(folder, name)
    },

    readCiphertext: (key) => fs.readFileSync(pathOf(key), 'utf8'),
    encipher: (text) => Buffer.from(encryption.encrypt(text)).toString('base64'),
    decipher: (ciphertext) => encryption.decrypt(Buffer.from(ciphertext, 'base64')),
    removeFile(key) {
      const file = pathOf(key)
      // The backup goes first. If the main file went first and the second step failed,
      // `readAtomicSafe` would bring the removed secret back from the backup.
      fs.rmSync(`${file}.bak`, { force: true })
      fs.rmSync(file, { force: true })
    },
    // `keyOf` answers null for foreign names and for backups, which end in `.bak`; the empty array
    // makes `flatMap` drop them.
    keys: () => listFiles(folder).flatMap((name) => keyOf(name) ?? []),
    // The ciphertext isn't bound to its key, so a rename is enough and nothing has to be
    // deciphered. A file already at the target is replaced.
    move: (from, to) => fs.renameSync(pathOf(from), pathOf(to)),

    readSafe: (key) =>
      available(key, 'read')
        ? lenient(key, 'decrypt failed', null, () => storage.decipher(storage.readCiphertext(key)))
        : null,
    writeSafe: (key, text) =>
      available(key, 'write') &&
      lenient(key, 'encrypt/persist failed', false, () => {
        writeCiphertext(key, storage.encipher(text))
        return true
      }),
    removeSafe: (key) => lenient(key, 'delete failed', undefined, () => storage.removeFile(key)),
    isPersistedSecretAbsent: isAbsent,

    removeSafeIfUnchanged(key, expected) {
      try {
        const file = pathOf(key)
        // Another process may store a new value between the comparison and the removal.
        const before = identityOf(file)
        // An undecipherable secret reads as null, which equals no expected text, so it counts as
        // changed and stays.
        if (storage.readSafe(key) !== expected) return 'changed'
        // The text was read after the first identity was taken. If the identity still holds, the
        // file compared is the one about to be removed.
        if (identityOf(file) !== before) return 'changed'
        fs.unlinkSync(file)
        return 'deleted'
      } catch (error) {
        // Gone is what the caller wanted, whether the first look, the second or the removal itself
        // finds the file missing.
        if (isMissing(error)) return 'deleted'
        report('delete failed', key, error)
        return 'failed'
      }
    },

    readAtomicSafe: (key) =>
      available(key, 'atomic read')
        ? lenient(key, 'atomic decrypt failed', null, () => {
            const ciphertext = readAtomicFileSync(pathOf(key))
            return ciphertext === null ? null : storage.decipher(ciphertext)
          })
        : null,
    writeAtomicSafe: (key, text) =>
      available(key, 'atomic write') &&
      lenient(key, 'atomic encrypt/persist failed', false, () => {
        writeCiphertext(key, storage.encipher(text))
        return true
      }),
    removeAtomicSafeOrThrow(key) {
      try {
        storage.removeFile(key)
      } catch (error) {
        report('atomic delete failed', key, error)
        throw new AuthApiError('CREDENTIAL_STORE_UNAVAILABLE', 503, 'Could not clear saved account credentials')
      }
    },
    isAtomicPersistedSecretAbsent: (key) => isAbsent(key) && !fs.existsSync(`${storage.prepareSecretPath(key)}.bak`),
    readAtomicSafeCiphertext: (key) =>
      lenient(key, 'atomic ciphertext read failed', null, () => readAtomicFileSync(pathOf(key))),
    // Takes a text that is enciphered already, so it doesn't ask whether encryption is available;
    // its reading counterpart doesn't either.
    writeAtomicSafeCiphertext: (key, ciphertext) =>
      lenient(key, 'atomic ciphertext write failed', false, () => {
        writeCiphertext(key, ciphertext)
        return true
      }),
  }
  return storage
}

export function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT'
}

/**
 * Keys hold provider ids and other outside text. Everything but plain letters, digits and "._-" is escaped, so that a
 * key can neither leave the folder nor meet another key's file.
 */
function fileNameOf(key: string): string | null {
  let name: string
  try {
    // `encodeURIComponent` leaves `!'()*~` as they are, so these are escaped by hand: `*` becomes
    // `%2A`. A slash becomes `%2F`, which makes `../x` the single name `..%2Fx`.
    name = encodeURIComponent(key).replace(/[!'()*~]/g, (c) => `%${c.charCodeAt(0).toString(16).toUpperCase()}`)
  } catch {
    return null // Half a character has no encoding.
  }
  // The length counts after escaping, when each character is one byte: `ä` takes six, as `%C3%A4`.
  return name && name.length <= MAX_FILE_NAME_BYTES ? name + EXTENSION : null
}

/** Whether a key can have a file of this name. */
export const isSecretFileName = (name: string) =>
  name.endsWith(EXTENSION) && name.length <= MAX_FILE_NAME_BYTES + EXTENSION.length

function keyOf(fileName: string): string | null {
  if (!fileName.endsWith(EXTENSION)) return null
  try {
    return decodeURIComponent(fileName.slice(0, -EXTENSION.length))
  } catch {
    return null // Not a name that we have given.
  }
}

function listFiles(folder: string): string[] {
  try {
    return fs.readdirSync(folder)
  } catch (error) {
    // Before the first write there is no folder, and so no secrets. Other errors go on to the
    // caller, who would otherwise take an unreadable folder for an empty one.
    if (isMissing(error)) return []
    throw error
  }
}

function identityOf(file: string): string {
  // Size alone would miss a new text of the same length; inode and time reveal that the file was
  // replaced.
  const { ino, mtimeMs, size } = fs.statSync(file)
  return `${ino}:${mtimeMs}:${size}`
}

/*
 * Stores a long secret as a header line followed by enciphered chunks, one to a line. A scope
 * fixes the storage key and session generation at its start, and its assertOwner throws once
 * either has changed or a boundary is pending. The write calls the check it is given around its
 * disk steps, and puts the finished file in place by a rename. Reading accepts a file only if its
 * chunks form one complete, ordered set for the key asked for.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import type { AppSessions, CompanionSecrets } from '../types'
import type { OwnerSecrets } from './ownerSecrets'
import { isMissing, type SecretStorage } from './secretFiles'

const HEADER = 'marnu-companion-secret-1'
/**
 * Counted in UTF-16 units: 150,000 of them make three chunks of 65,536, 65,536 and 18,928. A
 * surrogate pair cut at a border survives, since JSON escapes the lone halves and the join
 * reunites them.
 */
const COMPANION_SECRET_CHUNK_CHARS = 64 * 1024
const KEY = /^bot_environment_[0-9a-f]{64}$/

type Session = Pick<AppSessions, 'getActiveAppSession' | 'isAppSessionBoundaryPending'>
type Chunk = readonly [fileId: string, key: string, index: number, count: number, text: string]

/**
 * The environment of an imported companion can be long, so it has a file of its own, enciphered piece by piece. The
 * writing awaits the disk; whoever writes checks the owner before and after each step.
 */
export function createCompanionSecrets(
  owner: OwnerSecrets,
  storage: SecretStorage,
  session: Session,
): CompanionSecrets {
  return {
    companionSecretScope(key, check = () => {}) {
      if (!KEY.test(key)) throw new Error('Invalid companion secret key')
      const storageKey = owner.resolveStorageKey(key)
      const { generation } = session.getActiveAppSession()
      if (storageKey === null) {
        check()
        throw new Error('Companion credential owner changed')
      }
      function assertOwner() {
        check()
        // The generation is compared as well as the key, so a scope doesn't outlive its session
        // generation even when the same owner is active again.
        const same =
          !session.isAppSessionBoundaryPending() &&
          owner.resolveStorageKey(key) === storageKey &&
          session.getActiveAppSession().generation === generation
        if (!same) throw new Error('Companion credential owner changed')
        if (!storage.isCredentialEncryptionAvailable()) throw new Error('Companion credential storage unavailable')
      }
      assertOwner()
      return { storageKey, assertOwner }
    },

    async writeChunkedSecret(target, key, secret, assertOwner) {
      assertOwner()
      await fs.mkdir(path.dirname(target), { recursive: true, mode: 0o700 })
      assertOwner()
      // Lies beside the target so that the rename stays within one folder and readers never meet a
      // half-written file. The flag wx refuses a name that already exists.
      const temporary = `${target}.${randomUUID()}.tmp`
      const file = await fs.open(temporary, 'wx', 0o600)
      try {
        await file.writeFile(`${HEADER}\n`)
        const fileId = randomUUID()
        // An empty secret still gets one chunk, because a file without chunks is read as damaged.
        const count = Math.max(1, Math.ceil(secret.length / COMPANION_SECRET_CHUNK_CHARS))
        for (let index = 0; index < count; index++) {
          assertOwner()
          const start = index * COMPANION_SECRET_CHUNK_CHARS
          const chunk: Chunk = [fileId, key, index, count, secret.slice(start, start + COMPANION_SECRET_CHUNK_CHARS)]
          await file.writeFile(`${storage.encipher(JSON.stringify(chunk))}\n`)
        }
        await file.sync()
        await file.close()
        assertOwner()
        await fs.rename(temporary, target)
        assertOwner()
      } finally {
        await file.close().catch(() => {}) // Closed already when all went well.
        await fs.rm(temporary, { force: true })
      }
    },

    async readChunkedSecret(file, key) {
      let text: string
      try {
        text = await fs.readFile(file, 'utf8')
      } catch (error) {
        if (isMissing(error)) return null
        throw error
      }
      const [header, ...lines] = text.split('\n')
      // Each line ends with a newline, so the last piece of the split must be empty. Anything else
      // there means that the file was cut off within a line.
      const rest = lines.pop()
      if (header !== HEADER || rest !== '' || !lines.length) throw new Error('companion secret file is damaged')
      const chunks = lines.map((line) => JSON.parse(storage.decipher(line)) as Chunk)
      const fileId = chunks[0]?.[0]
      // The shared id rules out lines from another write, the index a changed order, and the count
      // whole lines lost from the end.
      const whole = chunks.every(
        ([id, chunkKey, at, count, part], index) =>
          id === fileId && chunkKey === key && at === index && count === chunks.length && typeof part === 'string',
      )
      if (!whole) throw new Error('companion secret file is damaged')
      return chunks.map((chunk) => chunk[4]).join('')
    },
  }
}

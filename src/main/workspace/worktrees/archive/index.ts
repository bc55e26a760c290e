import { randomBytes, randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import * as z from 'zod'
import type { StringEncryption } from '../../../../shell/types'
import { askThread } from '../../../foundation/threads'
import type { ArchiveRequest, ArchiveResult } from './archiveOperations'

const TIMEOUT_MS = 60 * 60_000
const SUFFIX = '.tar.gz.enc'

/** What a record keeps of an archive. The archive itself holds no key. */
export const archiveManifest = z.object({
  file: z.string(),
  encryptedKey: z.string(),
  iv: z.string(),
  tag: z.string(),
  /** Of the tree that was packed; see `stampOf`. */
  stamp: z.string(),
  /** Folders that were not packed, since any tool can make them again. Bytes, one character each. */
  leftOut: z.array(z.string()),
})
export type ArchiveManifest = z.infer<typeof archiveManifest>

export type RunArchiveOperation = (request: ArchiveRequest, signal?: AbortSignal) => Promise<ArchiveResult>

/** The encrypted files that hold what git doesn't have of removed worktrees. */
export class Archives {
  readonly #folder: string
  readonly #encryption: StringEncryption
  readonly #run: RunArchiveOperation

  constructor(folder: string, encryption: StringEncryption, run: RunArchiveOperation) {
    this.#folder = folder
    this.#encryption = encryption
    this.#run = run
  }

  /** Packs everything below the root but git's entry, the left out folders and the files that git has. */
  async create(
    owner: string,
    root: string,
    { leftOut, inGit }: { readonly leftOut: readonly string[]; readonly inGit: readonly string[] },
    signal: AbortSignal,
  ): Promise<ArchiveManifest> {
    if (!this.#encryption.isAvailable()) throw new Error('no-encryption')
    const key = randomBytes(32)
    const iv = randomBytes(12)
    const encryptedKey = this.#encryption.encrypt(key.toString('base64'))
    if (this.#encryption.decrypt(encryptedKey) !== key.toString('base64')) throw new Error('no-encryption')
    const file = `${owner}.${randomUUID()}${SUFFIX}`
    await fs.mkdir(this.#folder, { recursive: true, mode: 0o700 })
    const target = path.join(this.#folder, file)
    try {
      const request = { operation: 'create', root, file: target, leftOut, inGit, key, iv } as const
      const { stamp, tag } = await this.#run(request, signal)
      const [encryptedText, ivText, tagText] = [encryptedKey, iv, tag].map((bytes) =>
        Buffer.from(bytes).toString('base64'),
      )
      return {
        file,
        encryptedKey: encryptedText ?? '',
        iv: ivText ?? '',
        tag: tagText ?? '',
        stamp,
        leftOut: [...leftOut],
      }
    } catch (error) {
      await fs.rm(target, { force: true })
      throw error
    } finally {
      key.fill(0)
    }
  }

  /** Writes the files into the folder, over what it holds already. Nothing is written from an archive that was changed. */
  async extract({ file, encryptedKey, iv, tag }: ArchiveManifest, target: string): Promise<void> {
    const key = Buffer.from(this.#encryption.decrypt(Buffer.from(encryptedKey, 'base64')), 'base64')
    const secrets = { key, iv: Buffer.from(iv, 'base64'), tag: Buffer.from(tag, 'base64') }
    try {
      await this.#run({ operation: 'extract', file: path.join(this.#folder, path.basename(file)), target, ...secrets })
    } finally {
      key.fill(0)
    }
  }

  async stampOf(root: string, leftOut: readonly string[]): Promise<string> {
    return (await this.#run({ operation: 'stamp', root, leftOut })).stamp
  }

  /** Whether the tree, wherever it lies now, is still the one that was packed. */
  async isUnchanged({ stamp, leftOut }: ArchiveManifest, root: string): Promise<boolean> {
    return (await this.stampOf(root, leftOut)) === stamp
  }

  async sizeOf({ file }: ArchiveManifest): Promise<number> {
    return (await fs.stat(path.join(this.#folder, path.basename(file)))).size
  }

  async remove({ file }: ArchiveManifest): Promise<void> {
    await fs.rm(path.join(this.#folder, path.basename(file)), { force: true })
  }

  /** Removes what a process that was ended in the middle has left. */
  async removeLeftovers(isNeeded: (owner: string, file: string) => boolean): Promise<void> {
    for (const file of await fs.readdir(this.#folder).catch(() => [])) {
      const [owner = ''] = file.split('.')
      if (file.endsWith(SUFFIX) && !isNeeded(owner, file)) await fs.rm(path.join(this.#folder, file), { force: true })
    }
  }
}

/** Runs each operation in a thread of its own, which ends with it. */
export function archiveThreads(workersDir: string): RunArchiveOperation {
  const script = path.join(workersDir, 'worktreeArchive.js')
  return (request, signal) => askThread(script, request, { limitMs: TIMEOUT_MS, ...(signal && { signal }) })
}

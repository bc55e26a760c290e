import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
import { safeFileName } from '../../foundation/safeFileName'
import type { Logger } from '../../foundation/types'

export interface StageRequest {
  readonly ownerId: string
  readonly suggestedName: string
  /** Writes the source's bytes into a new file. */
  readonly copyTo: (path: string) => Promise<void>
  readonly expectedSize: bigint
}

export interface CleanupRequest {
  readonly ownerId: string
  readonly filePaths: readonly unknown[]
  /** Asked just before each file goes. */
  readonly canRemove?: () => boolean
}

export type StagedAttachments = ReturnType<typeof createStagedAttachments>

/** Copies of what was attached to a message, so that the message can refer to something that stays. */
export function createStagedAttachments(ownerDir: (ownerId: string) => string, logger: Pick<Logger, 'warn'>) {
  const getChatAttachmentOwnerCacheRoot = (ownerId: string) => path.join(ownerDir(ownerId), 'chat-attachments')

  const isStagedFor = (ownerId: string, file: unknown): file is string =>
    typeof file === 'string' &&
    path.isAbsolute(file) &&
    /\.bin$/i.test(file) &&
    path.relative(getChatAttachmentOwnerCacheRoot(ownerId), path.dirname(path.resolve(file))) === ''

  async function stageLocalFileToCache({ ownerId, suggestedName, copyTo, expectedSize }: StageRequest) {
    const folder = getChatAttachmentOwnerCacheRoot(ownerId)
    await fs.mkdir(folder, { recursive: true, mode: 0o700 })
    const staged = path.join(folder, `${randomUUID()}-${safeFileName(suggestedName) || 'attachment'}.bin`)
    const temporary = `${staged}.part`
    try {
      await copyTo(temporary)
      await fs.chmod(temporary, 0o600)
      const copy = await fs.lstat(temporary, { bigint: true })
      if (!copy.isFile() || copy.size !== expectedSize) {
        throw new Error(`staged size mismatch: got ${copy.size}, expect ${expectedSize}`)
      }
      await fs.rename(temporary, staged)
      return staged
    } finally {
      await fs.rm(temporary, { force: true }).catch(() => {}) // nobody reads it
    }
  }

  async function cleanupOwnedUnpersistedStagedChatAttachments({ ownerId, filePaths, canRemove }: CleanupRequest) {
    const remove = async (file: unknown) => {
      if (!isStagedFor(ownerId, file)) return
      try {
        const status = await fs.lstat(file)
        if (!status.isFile() && !status.isSymbolicLink()) return
        if (canRemove?.() === false) return
        await fs.unlink(file)
      } catch (error) {
        if (errorCode(error) !== 'ENOENT') {
          logger.warn('owned staged chat attachment cleanup failed', { path: file, error })
        }
      }
    }
    await Promise.all(filePaths.map(remove))
  }

  return {
    getChatAttachmentOwnerCacheRoot,
    isStagedFor,
    stageLocalFileToCache,
    cleanupOwnedUnpersistedStagedChatAttachments,
  }
}

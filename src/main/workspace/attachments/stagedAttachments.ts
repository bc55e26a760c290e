import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorCode } from '../../foundation/errorCode'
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
    const staged = path.join(folder, `${randomUUID()}-${safeName(suggestedName)}.bin`)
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

const MAX_NAME_LENGTH = 80
/** File systems count bytes, and the name gets company. */
const MAX_NAME_BYTES = 200

/** The name without its folders and without what some file system refuses. */
function safeName(suggested: string): string {
  const base = suggested.split(/[\\/]/).at(-1) ?? ''
  const name = base
    .replace(/[<>:"|?*\p{Cc}]/gu, '')
    .replace(/(?<![. ])[. ]+$/, '')
    .trimStart()
  const ext = path.extname(name).slice(0, MAX_NAME_LENGTH / 2)
  const stem = [...name.slice(0, name.length - path.extname(name).length)]
  const isTooLong = () => {
    const whole = stem.join('') + ext
    return whole.length > MAX_NAME_LENGTH || Buffer.byteLength(whole) > MAX_NAME_BYTES
  }
  while (stem.length && isTooLong()) stem.pop()
  return stem.join('') + ext || 'attachment'
}

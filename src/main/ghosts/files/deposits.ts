import { randomUUID } from 'node:crypto'
import path from 'node:path'
import { openWorkspaceRoot, type WorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { DEPOSIT_MAX_BYTES, DEPOSIT_MAX_FILES } from './limits'

interface Deposit {
  readonly ghostKey: string
  readonly root: WorkspaceRoot
  files: number
  bytes: number
}

export type SaveDeposits = ReturnType<typeof createSaveDeposits>

/** Folders that agents hand over, each to one plug-in and for one call. Whoever has the token puts new files there. */
export function createSaveDeposits() {
  const deposits = new Map<string, Deposit>()
  return {
    /** The user has agreed to it. It ends with the signal. */
    async open(ghostKey: string, folder: string, signal: AbortSignal): Promise<string> {
      const token = randomUUID()
      deposits.set(token, { ghostKey, root: await openWorkspaceRoot(folder), files: 0, bytes: 0 })
      signal.addEventListener('abort', () => deposits.delete(token), { once: true })
      if (signal.aborted) deposits.delete(token)
      return token
    },

    /** Answers the name that the file has got: none that is there is replaced. Null where the token allows no more. */
    async write(ghostKey: string, token: string, fileName: string, bytes: Uint8Array): Promise<string | null> {
      const deposit = deposits.get(token)
      if (deposit?.ghostKey !== ghostKey) return null
      if (deposit.files >= DEPOSIT_MAX_FILES || deposit.bytes + bytes.length > DEPOSIT_MAX_BYTES) return null
      deposit.files++
      deposit.bytes += bytes.length
      const { name, ext } = path.parse(fileName)
      for (let count = 1; count <= DEPOSIT_MAX_FILES + 1; count++) {
        const relativePath = count === 1 ? fileName : `${name} (${count})${ext}`
        try {
          await writeFileInRoot(deposit.root, { relativePath, data: bytes, overwrite: false, mode: 0o644 })
          return relativePath
        } catch (error) {
          if (!(error instanceof FsSafeError && error.code === 'already-exists')) throw error
        }
      }
      return null
    },
  }
}

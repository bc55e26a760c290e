/*
 * Hands out random tokens, each of which lets one plug-in put new files into one folder for a
 * limited time. Opening a folder stores a deposit and returns its token; writing looks the token
 * up, checks plug-in, time and quotas, then saves without overwriting. Deposits live only in the
 * memory of one instance, so no token outlasts the process.
 */
import { randomBytes } from 'node:crypto'
import path from 'node:path'
import { openWorkspaceRoot, type WorkspaceRoot } from '@marnu/host-files/boundary'
import { FsSafeError } from '@marnu/host-files/fsSafeError'
import { writeFileInRoot } from '@marnu/host-files/rootFiles'
import { DEPOSIT_LIFE_MS, DEPOSIT_MAX_BYTES, DEPOSIT_MAX_FILES, MAX_DEPOSITS } from './limits'

interface Deposit {
  readonly ghostKey: string
  readonly root: WorkspaceRoot
  readonly endsAt: number
  files: number
  bytes: number
}

export type SaveDeposits = ReturnType<typeof createSaveDeposits>

/** Folders that agents have opened to a plug-in, each for one call. Whoever has the token puts new files there. */
export function createSaveDeposits(now = Date.now) {
  const deposits = new Map<string, Deposit>()

  return {
    async open(ghostKey: string, folder: string): Promise<string> {
      const root = await openWorkspaceRoot(folder)
      for (const [token, { endsAt }] of deposits) if (endsAt <= now()) deposits.delete(token)
      // A Map keeps insertion order, so the first key is the deposit opened longest ago. It gives
      // way when the expired ones are gone and there is still no room.
      const [oldest] = deposits.keys()
      if (oldest && deposits.size >= MAX_DEPOSITS) deposits.delete(oldest)
      const token = randomBytes(24).toString('base64url')
      deposits.set(token, { ghostKey, root, endsAt: now() + DEPOSIT_LIFE_MS, files: 0, bytes: 0 })
      return token
    },
    /** Null: the token opens nothing to this plug-in, or not any more. Files that are there already stay. */
    async write(
      ghostKey: string,
      token: string,
      fileName: string,
      bytes: Uint8Array,
    ): Promise<{ readonly fileName: string } | null> {
      const deposit = deposits.get(token)
      if (!deposit || deposit.ghostKey !== ghostKey || deposit.endsAt <= now()) return null
      if (deposit.files >= DEPOSIT_MAX_FILES || deposit.bytes + bytes.length > DEPOSIT_MAX_BYTES) return null
      // Counted before the await: writes that run at the same time would otherwise all pass the
      // check above with the old numbers.
      deposit.files++
      deposit.bytes += bytes.length
      // A taken name leads to the next number, so a.png becomes a (2).png, then a (3).png. Any
      // other error ends the attempt and reaches the caller.
      for (let copy = 1; copy <= DEPOSIT_MAX_FILES + 1; copy++) {
        const relativePath = copy === 1 ? fileName : numbered(fileName, copy)
        try {
          await writeFileInRoot(deposit.root, { relativePath, data: bytes, overwrite: false, mode: 0o644 })
          return { fileName: relativePath }
        } catch (error) {
          if (!(error instanceof FsSafeError) || error.code !== 'already-exists') throw error
        }
      }
      return null
    },
  }
}

/**
 * Puts the number before the last extension only: notes.tar.gz with copy 2 becomes notes.tar
 * (2).gz.
 */
function numbered(fileName: string, copy: number): string {
  const { name, ext } = path.parse(fileName)
  return `${name} (${copy})${ext}`
}

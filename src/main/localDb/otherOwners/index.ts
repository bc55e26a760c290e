import fs from 'node:fs'
import path from 'node:path'
import { askThread } from '../../foundation/threads'
import { claimMarkerPath, readClaim } from '../adoption/claimFile'
import { listOwnerDatabases, ownerDatabasePath } from '../databaseFiles'
import type { OthersRequest, SessionOfOther } from './readOthers'

export type { SessionOfOther } from './readOthers'

const SEARCH_LIMIT_MS = 10 * 60_000

export interface OtherOwnersOptions {
  readonly userDataDir: string
  readonly workersDir: string
  readonly activeOwner: () => string | null
  readonly ownerDir: (ownerId: string) => string
}

/**
 * What the data of the owners who are not active needs on this computer. An account that has adopted what was made without
 * one names the same worktrees, savepoints and files, and they stay until nobody does. Fails where that can't be read.
 */
export interface OtherOwners {
  /** Those that are there. */
  listSessions(): Promise<readonly SessionOfOther[]>
  hasSession(sessionId: string): Promise<boolean>
  /** Of these copies of attached files, the ones that somebody else needs. */
  findAttachments(files: readonly string[]): Promise<ReadonlySet<string>>
}

/** Who is alone on this computer pays one look into a folder. */
export function createOtherOwners(options: OtherOwnersOptions): OtherOwners {
  const { userDataDir, workersDir, activeOwner, ownerDir } = options
  const ask = <T>(request: OthersRequest) =>
    askThread<readonly T[]>(path.join(workersDir, 'otherOwners.js'), request, { limitMs: SEARCH_LIMIT_MS })

  function databasesOfOthers(): readonly string[] {
    const owner = activeOwner()
    const own = owner === null ? null : ownerDatabasePath(userDataDir, owner)
    return listOwnerDatabases(userDataDir).filter((file) => file !== own)
  }

  /** Their data is closed, and so stays as it is while this owner is active. */
  let known: { readonly key: string; readonly sessions: Promise<readonly SessionOfOther[]> } | undefined
  async function listSessions(): Promise<readonly SessionOfOther[]> {
    const databases = databasesOfOthers()
    if (!databases.length) return []
    const key = databases.map((file) => `${file}:${fs.statSync(file).mtimeMs}`).join()
    if (known?.key !== key) {
      const read = { key, sessions: ask<SessionOfOther>({ databases }) }
      known = read
      read.sessions.catch(() => {
        if (known === read) known = undefined
      })
    }
    return known.sessions
  }

  return {
    listSessions,
    hasSession: async (sessionId) => (await listSessions()).some(({ id }) => id === sessionId),
    async findAttachments(files) {
      const claim = readClaim(claimMarkerPath(userDataDir))
      if (!claim) return new Set()
      // What came after the adoption only one of the two can name.
      const since = claim === 'invalid' ? Number.POSITIVE_INFINITY : claim.claimedAt
      const shared = files.filter((file) => (fs.statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? since) < since)
      const databases = databasesOfOthers()
      if (!shared.length || !databases.length) return new Set()
      const owner = activeOwner()
      const folders = fs.readdirSync(path.join(userDataDir, 'owners'), { withFileTypes: true })
      const draftFolders = folders
        .filter((folder) => folder.isDirectory())
        .map(({ parentPath, name }) => path.join(parentPath, name))
        .filter((folder) => owner === null || folder !== ownerDir(owner))
        .map((folder) => path.join(folder, 'drafts'))
        .filter((folder) => fs.existsSync(folder))
      const needed = new Set(
        await ask<string>({ databases, draftFolders, attachments: shared.map((file) => path.basename(file)) }),
      )
      return new Set(shared.filter((file) => needed.has(path.basename(file))))
    },
  }
}

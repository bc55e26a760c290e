import fs from 'node:fs/promises'
import path from 'node:path'
import type { GhostSecrets } from '../../accounts/types'
import { removeTree } from '../../foundation/removeTree'
import type { GhostPreferences } from '../preferences'

interface Deps {
  /** Of the data owner. */
  readonly ownerDir: string
  readonly secrets: Pick<GhostSecrets, 'removeGhostSecrets'>
  readonly preferences: Pick<GhostPreferences, 'forget'>
}

/**
 * Removes what a plug-in was given and has kept: keys, logins, settings and private files, but not its Library. Where one
 * thing stays the others go all the same, and it fails at the end.
 */
export const createDataRemoval =
  ({ ownerDir, secrets, preferences }: Deps) =>
  async (key: string): Promise<void> => {
    secrets.removeGhostSecrets(key)
    const all = await Promise.allSettled([
      fs.rm(path.join(ownerDir, 'ghost-kv', `${key}.json`), { force: true }),
      removeTree(path.join(ownerDir, 'ghost-fs', key)),
      preferences.forget(key),
    ])
    for (const one of all) if (one.status === 'rejected') throw one.reason
  }

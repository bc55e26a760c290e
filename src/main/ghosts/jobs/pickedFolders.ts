/*
 * Stores lists of folders by plug-in key in one JSON file. Folders are kept and looked up in the
 * form that realPath gives, so spellings that it resolves alike count as one. Each change writes
 * the entire table anew.
 */
import path from 'node:path'
import { realPath } from '@marnu/host-files/places'
import { isRecord } from '@marnu/maker-shared/records'
import { MAX_PATH_CHARS, MAX_PICKED_FOLDERS } from './limits'
import { createSmallFile } from './smallFile'

type Grants = Readonly<Record<string, readonly string[]>>

export type PickedFolders = ReturnType<typeof createPickedFolders>

/** The folders that the user has picked for a plug-in: its sessions may work there. */
export function createPickedFolders(ownerDir: string) {
  const file = createSmallFile(path.join(ownerDir, 'ghost-pick-grants.json'), parseGrants)
  const keep = (ghostKey: string, folders: readonly string[]) => {
    // Takes the old entry out, so that an empty list removes the key altogether.
    const { [ghostKey]: _, ...others } = file.read()
    file.write(folders.length ? { ...others, [ghostKey]: folders } : others)
  }
  return {
    /** The latest comes first. */
    add(ghostKey: string, folder: string): void {
      const real = realPath(folder)
      if (!real || real.length > MAX_PATH_CHARS) return
      const others = (file.read()[ghostKey] ?? []).filter((other) => other !== real)
      // A folder picked again moves to the front. With 20 kept, a new one pushes out the last.
      keep(ghostKey, [real, ...others].slice(0, MAX_PICKED_FOLDERS))
    },
    // Needs an exact match: a folder inside a picked one does not count.
    has: (ghostKey: string, folder: string): boolean => file.read()[ghostKey]?.includes(realPath(folder)) ?? false,
    forget: (ghostKey: string): void => {
      if (file.read()[ghostKey]) keep(ghostKey, [])
    },
  }
}

function parseGrants(stored: unknown): Grants {
  const entries = isRecord(stored) ? Object.entries(stored) : []
  return Object.fromEntries(
    entries.map(([key, folders]) => [
      key,
      Array.isArray(folders) ? folders.filter((folder) => typeof folder === 'string' && path.isAbsolute(folder)) : [],
    ]),
  )
}

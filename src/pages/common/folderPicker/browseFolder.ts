import type { HostBridge, PickerFolder } from '@marnu/maker-shared/channels'

type Files = Pick<HostBridge['fsBrowse'], 'listDir' | 'mkdirP'>

/** More are no list to read. Whoever wants another one types its path. */
const MOST_SHOWN = 1000

export interface BrowsedFolder {
  readonly path: string
  /** Null at the top. */
  readonly parent: string | null
  readonly folders: readonly Pick<PickerFolder['entries'][number], 'name' | 'path'>[]
  readonly isCut: boolean
}

/** The folders in a folder. Hidden ones can only be typed. */
export async function browseFolder(files: Files, path: string): Promise<BrowsedFolder> {
  const { resolvedPath, parent, entries } = await files.listDir({ path })
  const folders = entries.filter(({ name }) => !name.startsWith('.'))
  return { path: resolvedPath, parent, folders: folders.slice(0, MOST_SHOWN), isCut: folders.length > MOST_SHOWN }
}

/** Makes a folder in another one, and shows it. */
export async function makeFolder(files: Files, { path }: BrowsedFolder, name: string): Promise<BrowsedFolder> {
  const separator = path.includes('\\') ? '\\' : '/'
  const { resolvedPath } = await files.mkdirP({ path: `${path.replace(/[\\/]$/, '')}${separator}${name}` })
  return browseFolder(files, resolvedPath)
}

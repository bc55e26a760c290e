import type { PickerFolder } from '@marnu/maker-shared/channels'

/** The folders of another computer, of whatever kind. */
export interface BrowsedFiles {
  listDir(place: { readonly path: string }): Promise<Pick<PickerFolder, 'resolvedPath' | 'parent'> & ListedFolders>
  mkdirP(place: { readonly path: string }): Promise<{ readonly resolvedPath: string }>
}

interface ListedFolders {
  readonly entries: readonly Pick<PickerFolder['entries'][number], 'name' | 'path'>[]
}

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
export async function browseFolder(files: BrowsedFiles, path: string): Promise<BrowsedFolder> {
  const { resolvedPath, parent, entries } = await files.listDir({ path })
  const folders = entries.filter(({ name }) => !name.startsWith('.'))
  return { path: resolvedPath, parent, folders: folders.slice(0, MOST_SHOWN), isCut: folders.length > MOST_SHOWN }
}

/** Makes a folder in another one, and shows it. */
export async function makeFolder(files: BrowsedFiles, { path }: BrowsedFolder, name: string): Promise<BrowsedFolder> {
  const separator = path.includes('\\') ? '\\' : '/'
  const { resolvedPath } = await files.mkdirP({ path: `${path.replace(/[\\/]$/, '')}${separator}${name}` })
  return browseFolder(files, resolvedPath)
}

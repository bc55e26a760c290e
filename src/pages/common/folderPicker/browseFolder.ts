import type { PickerFolder } from '@marnu/maker-shared/channels'

/** The folders of another computer, of whatever kind. */
export interface BrowsedFiles {
  listDir(place: { readonly path: string }): Promise<Pick<PickerFolder, 'resolvedPath' | 'parent'> & ListedFolders>
  mkdirP(place: { readonly path: string }): Promise<{ readonly resolvedPath: string }>
}

interface ListedFolders {
  /** There are more than these. */
  readonly isCut?: boolean
  readonly entries: readonly Pick<PickerFolder['entries'][number], 'name' | 'path'>[]
}

/** More are no list to read. Whoever wants another one types its path. */
const MOST_SHOWN = 1000

export interface BrowsedFolder extends Pick<PickerFolder, 'resolvedPath' | 'parent'> {
  readonly folders: readonly Pick<PickerFolder['entries'][number], 'name' | 'path'>[]
  readonly isCut: boolean
}

/** The folders in a folder. Hidden ones can only be typed. */
export async function browseFolder(files: BrowsedFiles, path: string): Promise<BrowsedFolder> {
  const { resolvedPath, parent, entries, isCut = false } = await files.listDir({ path })
  const folders = entries.filter(({ name }) => !name.startsWith('.'))
  return { resolvedPath, parent, folders: folders.slice(0, MOST_SHOWN), isCut: isCut || folders.length > MOST_SHOWN }
}

/** Makes a folder in another one, and shows it. */
export async function makeFolder(
  files: BrowsedFiles,
  { resolvedPath: place }: BrowsedFolder,
  name: string,
): Promise<BrowsedFolder> {
  const separator = place.includes('\\') ? '\\' : '/'
  const { resolvedPath } = await files.mkdirP({ path: `${place.replace(/[\\/]$/, '')}${separator}${name}` })
  return browseFolder(files, resolvedPath)
}

import type { Dirent } from 'node:fs'
import { mkdir, readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import type { FileDialog } from '../types'

/** What every kind of file dialog is asked for. */
export interface FileRequest {
  readonly kind: 'file' | 'directory' | 'save'
  /** Several files can be chosen. */
  readonly multiple?: boolean
  readonly title: string
  /** An existing folder to begin in. */
  readonly folder: string
  /** The proposed name of the file, or empty. */
  readonly name: string
  readonly filters: NonNullable<FileDialog['filters']>
}

interface FolderEntry {
  readonly name: string
  readonly folder: boolean
}

export interface FolderListing {
  readonly folder: string
  /** Null at the top. */
  readonly parent: string | null
  readonly entries: readonly FolderEntry[]
  /** There are more entries than are shown. */
  readonly cut: boolean
}

const MAX_ENTRIES = 5000

/** The default path names a folder to begin in, or a file in one; what doesn't exist yields to what does. */
export async function fileRequest(kind: FileRequest['kind'], dialog: FileDialog, home: string): Promise<FileRequest> {
  const wanted = dialog.defaultPath ? path.resolve(home, dialog.defaultPath) : home
  const isFolder = await isDirectory(wanted)
  let folder = isFolder ? wanted : path.dirname(wanted)
  while (!(await isDirectory(folder)) && path.dirname(folder) !== folder) folder = path.dirname(folder)
  return {
    kind,
    title: dialog.title ?? '',
    folder,
    name: isFolder || kind === 'directory' ? '' : path.basename(wanted),
    filters: kind === 'directory' ? [] : (dialog.filters ?? []),
  }
}

/** One folder as the dialog shows it: folders first, then the files that pass the filter. */
export async function listFolder(
  folder: string,
  options: { readonly extensions?: readonly string[]; readonly foldersOnly: boolean; readonly hidden: boolean },
): Promise<FolderListing> {
  const found = await readdir(folder, { withFileTypes: true })
  const visible = found.filter((entry) => options.hidden || !entry.name.startsWith('.'))
  const entries = await Promise.all(
    visible.map(async (entry) => ({ name: entry.name, folder: await leadsToFolder(folder, entry) })),
  )
  const shown = entries
    .filter((entry) => entry.folder || (!options.foldersOnly && hasExtension(entry.name, options.extensions)))
    .sort((a, b) => Number(b.folder) - Number(a.folder) || a.name.localeCompare(b.name, undefined, { numeric: true }))
  const parent = path.dirname(folder)
  return {
    folder,
    parent: parent === folder ? null : parent,
    entries: shown.slice(0, MAX_ENTRIES),
    cut: shown.length > MAX_ENTRIES,
  }
}

/** Answers the new folder's path. The name is one name, not a way to somewhere else. */
export async function createFolder(parent: string, name: string): Promise<string> {
  const folder = childPath(parent, name)
  if (!folder) throw new Error(`Not a name for a folder: ${name}`)
  await mkdir(folder)
  return folder
}

/** Null when the text is not the name of something directly in the folder. */
export function childPath(folder: string, name: string): string | null {
  const child = path.join(folder, name)
  return name && path.dirname(child) === path.normalize(folder) && path.basename(child) === name ? child : null
}

async function isDirectory(file: string): Promise<boolean> {
  return stat(file).then(
    (found) => found.isDirectory(),
    () => false,
  )
}

async function leadsToFolder(folder: string, entry: Dirent): Promise<boolean> {
  return entry.isDirectory() || (entry.isSymbolicLink() && (await isDirectory(path.join(folder, entry.name))))
}

function hasExtension(name: string, extensions: readonly string[] | undefined): boolean {
  if (!extensions?.length || extensions.includes('*')) return true
  const lower = name.toLowerCase()
  return extensions.some((extension) => lower.endsWith(`.${extension.toLowerCase()}`))
}

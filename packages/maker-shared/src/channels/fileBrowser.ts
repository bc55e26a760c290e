import { forDevices, push, request } from './define'

/** Below this path of a page's origin lies the page that draws diagrams of draw.io. */
export const DIAGRAM_VIEWER_PREFIX = '/diagram-viewer/'

/** A working directory. What is asked about it never leaves it, whatever a path or a link says. */
export interface FilePlace {
  readonly workdir: string
  /** The SSH host that it lies on; without one it lies on the computer that is asked. */
  readonly remoteHostId?: string | null
}

export interface FileAt extends FilePlace {
  /** Relative to the working directory, with slashes; empty for the directory itself. */
  readonly relPath: string
}

export type FileKind = 'file' | 'directory'

export interface FolderEntry {
  readonly relPath: string
  readonly type: FileKind
}

export interface EntryInfo extends FolderEntry {
  /** In bytes; 0 for a directory. */
  readonly size: number
  readonly mtimeMs: number
}

/** What a tree leaves out besides the places that are full of files nobody has written. */
export interface TreeOptions {
  /** Also what the project's own ignore file names. */
  readonly hideIgnored: boolean
  /** Also files that end in ".meta". */
  readonly hideMetaFiles: boolean
  /** Everything but documents and the folders that hold some. */
  readonly docMode: boolean
}

/** What a file was when it was read or written. Null: there was none. */
export type FileVersion = string | null

export interface OpenedText extends EntryInfo {
  readonly kind: 'text'
  readonly content: string
  readonly version: string
  /** The file goes on after this. */
  readonly truncated: boolean
  /** It can be written back without a loss. */
  readonly isEditable: boolean
}

export type OpenedFile = OpenedText | (EntryInfo & { readonly kind: 'binary' })

/** Text that was changed in the editor and not saved. */
export interface UnsavedText {
  readonly text: string
  /** Of the file that the changes began with. */
  readonly version: FileVersion
}

export interface SaveRequest extends FileAt {
  readonly content: string
  /** What the user's changes stand on. Anything else on the disk stays as it is. */
  readonly version: FileVersion
}

/** "changed": someone else has written the file. Sending its version back with the text replaces it. */
export type SaveResult =
  | { readonly saved: true; readonly version: string; readonly mtimeMs: number; readonly size: number }
  | { readonly saved: false; readonly version: FileVersion }

export interface FolderChanges {
  readonly workdir: string
  /** The folders in which something was made, changed or removed. Null: anywhere. */
  readonly folders: readonly string[] | null
}

export interface TextSearch extends FilePlace {
  readonly searchId: string
  readonly query: string
  readonly matchCase: boolean
  readonly wholeWord: boolean
  readonly isRegex: boolean
}

export interface SearchMatch {
  readonly relPath: string
  readonly lineNumber: number
  readonly lineText: string
  /** In bytes of the line's UTF-8 form. */
  readonly submatches: readonly { readonly start: number; readonly end: number }[]
}

export type SearchEvent = { readonly searchId: string } & (
  | { readonly type: 'matches'; readonly matches: readonly SearchMatch[] }
  | { readonly type: 'end'; readonly truncated: boolean; readonly totalMatches: number; readonly totalFiles: number }
  | { readonly type: 'error'; readonly message: string; readonly code?: 'RG_UNAVAILABLE' }
)

/** A folder as the picker of working directories shows it. */
export interface PickerFolder {
  readonly resolvedPath: string
  readonly entries: readonly { readonly name: string; readonly kind: 'dir' | 'symlink'; readonly path: string }[]
  /** Null at the top. */
  readonly parent: string | null
}

export type PathStatus =
  | { readonly kind: 'dir' | 'missing'; readonly resolvedPath: string }
  | { readonly kind: 'file'; readonly resolvedPath: string; readonly mtimeMs: number; readonly birthtimeMs: number }

/** The files of a working directory: browsed, searched, changed and watched. */
export const fileBrowserChannels = {
  fileBrowser: {
    listDir: request<(folder: FileAt & Partial<TreeOptions>) => readonly FolderEntry[]>(
      'file-browser:list-dir',
      forDevices,
    ),
    stat: request<(entry: FileAt) => EntryInfo>('file-browser:stat', forDevices),
    readFile: request<(file: FileAt) => OpenedFile>('file-browser:read-file', forDevices),
    writeFile: request<(file: SaveRequest) => SaveResult>('file-browser:write-file', forDevices),
    /** The first cells of a spreadsheet, also of one outside of any project. */
    readSheet: request<(file: { filePath: string }) => readonly (readonly string[])[] | null>(
      'file-browser:read-sheet',
      forDevices,
    ),
    createFile: request<(entry: FileAt) => EntryInfo>('file-browser:create-file', forDevices),
    createFolder: request<(entry: FileAt) => EntryInfo>('file-browser:create-folder', forDevices),
    renameEntry: request<(entry: FilePlace & { from: string; to: string }) => EntryInfo>(
      'file-browser:rename-entry',
      forDevices,
    ),
    /** Into the trash. False where there is none for it; with `forGood` it is deleted there and then. */
    removeEntry: request<(entry: FileAt & { forGood?: boolean }) => boolean>('file-browser:remove-entry', forDevices),
    /** Answers false when changes can't be followed. Each window ends what it has begun, or closes. */
    watch: request<(place: FilePlace) => boolean>('file-browser:watch'),
    unwatch: request<(place: FilePlace) => void>('file-browser:unwatch'),
    onChanged: push<FolderChanges>('file-browser:changed'),
    /** A window has one search at a time. */
    search: request<(search: TextSearch) => void>('file-browser:search'),
    cancelSearch: request<(searchId: string) => void>('file-browser:cancel-search'),
    onSearchEvent: push<SearchEvent>('file-browser:search-event'),
    unsaved: {
      read: request<(file: FileAt) => UnsavedText | null>('file-browser:unsaved-read'),
      /** Null forgets it. */
      keep: request<(file: FileAt & { unsaved: UnsavedText | null }) => void>('file-browser:unsaved-keep'),
      /** This window has kept or forgotten one. */
      onKept: push<FileAt & { readonly windowId: number }>('file-browser:unsaved-kept'),
    },
  },
  fsBrowse: {
    listDir: request<(folder: { path: string }) => PickerFolder>('fs:list-dir', forDevices),
    statPath: request<(entry: { path: string }) => PathStatus>('fs:stat-path', forDevices),
    mkdirP: request<(folder: { path: string }) => { resolvedPath: string }>('fs:mkdir-p', forDevices),
  },
}

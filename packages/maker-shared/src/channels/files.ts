import { forDevices, request } from './define'

export interface OpenFileFilter {
  readonly name: string
  readonly extensions: readonly string[]
}

export type OpenPathResult = { success: true } | { success: false; error: string; failureKind?: 'ipc_lifecycle' }
export type PickedPath = { success: true; path: string | null }
export type PickedResource =
  { success: true; path: string; kind: 'file' | 'directory' } | { success: true; path: null; kind: null }

export interface FileHeader {
  readonly success: boolean
  /** The bytes in Base64. */
  readonly data?: string
  readonly actualBytes: number
  readonly totalSize: number
  readonly error?: string
}

export interface TextPreview {
  readonly success: boolean
  readonly data?: string
  readonly size: number
  readonly limitMb: number
  readonly reason?: 'forbidden' | 'not_found' | 'oversize' | 'read_failed'
  readonly error?: string
}

/** All files below a folder, by their paths within it. */
export interface FileListing {
  readonly files: readonly string[]
  readonly truncated: boolean
  readonly error?: string
}

/** What a file reference in an agent's text stands for. Candidates are absolute paths. */
export interface PathResolution {
  readonly status: 'unique' | 'multiple' | 'none'
  readonly candidates: readonly string[]
  /** Known for the one that was found. */
  readonly kind?: 'file' | 'directory'
}

/** A picture in the media store. */
export interface StoredImage {
  /** The address that messages keep. */
  readonly url: string
  readonly filename: string
  /** Where an agent finds it. */
  readonly path: string
}

/** Files, folders and addresses on this computer: picking, looking, opening. */
export const fileChannels = {
  dialog: {
    showOpenDirectory:
      request<(options: { defaultPath?: string; writableGrantScope?: string }) => PickedPath>(
        'dialog:show-open-directory',
      ),
    showOpenFile:
      request<(options: { defaultPath?: string; filters?: readonly OpenFileFilter[] }) => PickedPath>(
        'dialog:show-open-file',
      ),
    showOpenResource: request<(options: { defaultPath?: string }) => PickedResource>('dialog:show-open-resource'),
  },
  openPath: request<(path: string) => OpenPathResult>('shell:open-path'),
  openFileInBrowser: request<(target: string) => { success: true }>('shell:open-file-in-browser'),
  openExternal: request<(address: string) => { success: boolean }>('shell:open-external'),
  showItemInFolder:
    request<(item: { filePath: string }) => { success: boolean; error?: string }>('shell:show-item-in-folder'),
  peekFileHeader: request<(file: { filePath: string; bytes?: number }) => FileHeader>('peek-file-header'),
  readTextPreview: request<(file: { filePath: string }) => TextPreview>('text-file:read-preview', forDevices),
  fileBrowser: {
    listAllFiles: request<(place: { workdir: string }) => FileListing>('file-browser:list-all-files', forDevices),
  },
  resolvePath: request<(reference: { href: string; workingDir: string }) => PathResolution>(
    'workspace:resolve-path',
    forDevices,
  ),
  /** The answers by the references as they were given. */
  resolvePathBatch: request<
    (references: { hrefs: readonly string[]; workingDir: string }) => Readonly<Record<string, PathResolution>>
  >('workspace:resolve-path-batch', forDevices),
  /** Keeps a picture for good, as the user attaches it. */
  storeChatImage: request<(image: { buffer: Uint8Array; mimeType: string }) => StoredImage>(
    'image-cache:from-buffer',
    forDevices,
  ),
  /** Gives a file to an attachment that has none on this computer. */
  stageChatAttachment: request<(attachment: { name: string; data: Uint8Array }) => { path: string }>(
    'chat-attachment:stage',
    forDevices,
  ),
  /** Removes such files when their message is not sent. */
  cleanupStagedChatAttachments: request<(filePaths: readonly string[]) => void>('chat-attachment:cleanup', forDevices),
  copyText: request<(value: { text: string }) => void>('clipboard:copy-text'),
}

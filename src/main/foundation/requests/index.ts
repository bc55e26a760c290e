/*
 * Wires the pickers, the opener, the file readers and the clipboard to the router's channels. One
 * path guard is built first and shared by the opener and both file readers, and it is also
 * returned, so that other code can refuse the same paths. What comes back further lets other code
 * issue texts for copying, open addresses, hear of picked directories and end the serving.
 */
import path from 'node:path'
import { fileChannels, windowChannels } from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import type { AppWindow, Shell } from '../../../shell/types'
import { createLogger } from '../logger'
import { assertTrustedAppRendererEvent, type Caller, type Router } from '../router'
import { createIssuedClipboard } from './clipboardText'
import { peekFileHeader as readHeader, readTextPreview as readPreview } from './localFiles'
import { createOpenerRequests } from './opener'
import { createPathGuard } from './pathGuard'
import { createPickerRequests, type WritableDirectoryGrant } from './pickers'

/**
 * The shell is narrowed to the four parts used here, so a caller needs to supply no more.
 */
export interface HostRequestOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'opener' | 'clipboard' | 'paths'>
  readonly router: Router
  /** Folders whose files pages never get to see, beside the system's usual places for secrets. */
  readonly secretFolders: readonly string[]
}

/** Serves what pages ask about files, folders, addresses and the clipboard of this computer. */
export function registerHostRequests({ shell, router, secretFolders }: HostRequestOptions) {
  const isPathAllowed = createPathGuard(secretFolders, path.resolve(shell.paths.home))
  // The pickers get only the calling side of this hook; the hook itself is returned below for
  // those who want to hear of grants.
  const writableDirectoryPicked = createHook<(grant: WritableDirectoryGrant) => void | Promise<void>>(() => {})
  const pickers = createPickerRequests(shell.dialogs, writableDirectoryPicked.call)
  const opener = createOpenerRequests(shell.opener, isPathAllowed, createLogger('shell-opener'))
  const clipboard = createIssuedClipboard(shell.clipboard)
  const { dialog, openPath, openFileInBrowser, openExternal, showItemInFolder } = fileChannels
  const { peekFileHeader, readTextPreview, copyText } = fileChannels
  const { accessibilitySupport } = windowChannels

  // The first object names the channels and the second their handlers. Both have the same shape,
  // "dialog" being nested in each, so a new channel has to be entered in both.
  const dispose = router.serve(
    {
      dialog,
      openPath,
      openFileInBrowser,
      openExternal,
      showItemInFolder,
      peekFileHeader,
      readTextPreview,
      copyText,
      accessibilitySupport,
    },
    {
      dialog: {
        // These handlers need the window that asks, so windowOf checks the caller before a picker
        // runs.
        showOpenDirectory: (caller, options) => pickers.pickDirectory(windowOf(caller), options),
        showOpenFile: (caller, options) => pickers.pickFile(windowOf(caller), options),
        showOpenResource: (caller, options) => pickers.pickResource(windowOf(caller), options),
      },
      // The caller plays no part from here to readTextPreview: what is allowed depends on the path
      // or address alone.
      openPath: (_caller, target) => opener.openPath(target),
      openFileInBrowser: (_caller, target) => opener.openFileInBrowser(target),
      openExternal: (_caller, address) => opener.openExternal(address),
      showItemInFolder: (_caller, item) => opener.showItemInFolder(item),
      peekFileHeader: (_caller, file) => readHeader(file, isPathAllowed),
      readTextPreview: (_caller, file) => readPreview(file, isPathAllowed),
      copyText: (caller, value) => clipboard.copyText(windowOf(caller), value),
      // No desktop tells the shell whether a screen reader runs, so pages always show what one needs.
      accessibilitySupport: { getSync: () => true },
    },
  )

  return {
    isPathAllowed,
    issueClipboardText: clipboard.issueClipboardText,
    openExternal: opener.openExternal,
    /** Told of every directory that the user picked for writing, before the page gets to know it. */
    writableDirectoryPicked,
    dispose,
  }
}

/**
 * A caller can also be a linked device, which has no window to show a dialog on. The check
 * therefore has to stand before caller.window is read.
 */
function windowOf(caller: Caller): AppWindow {
  assertTrustedAppRendererEvent(caller)
  return caller.window
}

export { openRegularFile, PathRefused, readUpTo } from './localFiles'
export { PATH_REFUSED_TEXT, type PathGuard } from './pathGuard'

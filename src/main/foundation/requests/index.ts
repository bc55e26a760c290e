import path from 'node:path'
import { fileChannels, windowChannels } from '@marnu/maker-shared/channels'
import { createHook } from '@marnu/maker-shared/hook'
import type { Shell } from '../../../shell/types'
import { createLogger } from '../logger'
import { assertTrustedAppRendererEvent, type Router } from '../router'
import { createIssuedClipboard } from './clipboardText'
import { peekFileHeader, readTextPreview } from './localFiles'
import { createOpenerRequests } from './opener'
import { createPathGuard } from './pathGuard'
import { createPickerRequests, type WritableDirectoryGrant } from './pickers'

export interface HostRequestOptions {
  readonly shell: Pick<Shell, 'dialogs' | 'opener' | 'clipboard' | 'paths'>
  readonly router: Router
  /** Folders whose files pages never get to see, beside the system's usual places for secrets. */
  readonly secretFolders: readonly string[]
}

/** Serves what pages ask about files, folders, addresses and the clipboard of this computer. */
export function registerHostRequests({ shell, router, secretFolders }: HostRequestOptions) {
  const isPathAllowed = createPathGuard(secretFolders, path.resolve(shell.paths.home))
  const writableDirectoryPicked = createHook<(grant: WritableDirectoryGrant) => void | Promise<void>>(() => {})
  const pickers = createPickerRequests(shell.dialogs, writableDirectoryPicked.call)
  const opener = createOpenerRequests(shell.opener, isPathAllowed, createLogger('shell-opener'))
  const clipboard = createIssuedClipboard(shell.clipboard)
  const { dialog } = fileChannels

  const served = [
    router.handle(dialog.showOpenDirectory, (caller, options) => {
      assertTrustedAppRendererEvent(caller)
      return pickers.pickDirectory(caller.window, options)
    }),
    router.handle(dialog.showOpenFile, (caller, options) => {
      assertTrustedAppRendererEvent(caller)
      return pickers.pickFile(caller.window, options)
    }),
    router.handle(dialog.showOpenResource, (caller, options) => {
      assertTrustedAppRendererEvent(caller)
      return pickers.pickResource(caller.window, options)
    }),
    router.handle(fileChannels.openPath, (_caller, target) => opener.openPath(target)),
    router.handle(fileChannels.openFileInBrowser, (_caller, target) => opener.openFileInBrowser(target)),
    router.handle(fileChannels.openExternal, (_caller, address) => opener.openExternal(address)),
    router.handle(fileChannels.showItemInFolder, (_caller, item) => opener.showItemInFolder(item)),
    router.handle(fileChannels.peekFileHeader, (_caller, file) => peekFileHeader(file, isPathAllowed)),
    router.handle(fileChannels.readTextPreview, (_caller, file) => readTextPreview(file, isPathAllowed)),
    router.handle(fileChannels.copyText, (caller, value) => {
      assertTrustedAppRendererEvent(caller)
      return clipboard.copyText(caller.window, value)
    }),
    // No desktop tells the shell whether a screen reader runs, so pages always show what one needs.
    router.handle(windowChannels.accessibilitySupport.getSync, () => true),
  ]

  return {
    isPathAllowed,
    issueClipboardText: clipboard.issueClipboardText,
    /** Told of every directory that the user picked for writing, before the page gets to know it. */
    writableDirectoryPicked,
    dispose: () => {
      for (const stop of served) stop()
    },
  }
}

export { PATH_REFUSED_TEXT, type PathGuard } from './pathGuard'

/*
 * Shows a file in its folder, saves a copy where the user wants it, or puts a PNG on the
 * clipboard. Each action first opens the file through the plug-in's vault and then calls `begin`,
 * so that a path which can't be opened doesn't use up the plug-in's turn. The times in `last` and
 * the flag `isAsking` live as long as the object, and hold among those who share it.
 */
import { copyFile } from 'node:fs/promises'
import path from 'node:path'
import { readOpenedFile } from '@marnu/host-files/rootFiles'
import type { Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { LibraryError } from './answers'
import { MAX_CLIPBOARD_BYTES, USER_ACTION_EVERY_MS } from './limits'
import { isPngBuffer } from './png'
import type { LibraryVault } from './vault'

export type UserActions = ReturnType<typeof createUserActions>

/** What a plug-in does with a file of its Library before the user's eyes: seldom, so that it can't pester him. */
export function createUserActions(
  { opener, dialogs, clipboard }: Pick<Shell, 'opener' | 'dialogs' | 'clipboard'>,
  now: () => number = Date.now,
) {
  const last = new Map<string, number>()
  /** One question at a time, whoever asks. */
  let isAsking = false

  function begin(ghostKey: string, action: string): void {
    const id = `${action} ${ghostKey}`
    // At 2000 ms, an action begun at 10000 is refused at 11999 and allowed at 12000. A refusal
    // doesn't move the time, and the first call always passes.
    if (now() - (last.get(id) ?? Number.NEGATIVE_INFINITY) < USER_ACTION_EVERY_MS) {
      throw new LibraryError('RATE_LIMITED', '操作过于频繁,请稍后再试')
    }
    last.set(id, now())
  }

  return {
    async reveal(ghostKey: string, vault: LibraryVault, file: unknown) {
      const { handle, realPath } = await vault.openFile(file)
      await handle.close()
      begin(ghostKey, 'reveal')
      await opener.showItemInFolder(realPath)
      return {}
    },

    async saveAs(ghostKey: string, vault: LibraryVault, file: unknown, suggested: unknown) {
      const { handle, realPath } = await vault.openFile(file)
      await handle.close()
      begin(ghostKey, 'saveAs')
      if (isAsking) throw new LibraryError('RATE_LIMITED', '已有一个保存对话框')
      isAsking = true
      try {
        // Just a name is kept, never a folder: `C:\a\b.png` becomes `b.png`. If nothing remains,
        // the file's own name is offered.
        const name = typeof suggested === 'string' ? path.basename(suggested.replaceAll('\\', '/')).slice(0, 200) : ''
        const chosen = await dialogs.saveFile({ defaultPath: name || path.basename(realPath) })
        if (chosen === null) return { saved: false }
        await copyFile(realPath, chosen).catch((error) => {
          // Node's messages name the paths after the first comma, so the plug-in doesn't learn
          // where the user wanted to save.
          throw new LibraryError('INTERNAL', `另存失败:${errorText(error).split(',')[0]}`)
        })
        return { saved: true }
      } finally {
        isAsking = false
      }
    },

    async copyImage(ghostKey: string, vault: LibraryVault, file: unknown) {
      const opened = await vault.openFile(file)
      const { buffer } = await readOpenedFile({ opened, maxBytes: MAX_CLIPBOARD_BYTES }).finally(() =>
        opened.handle.close(),
      )
      if (!isPngBuffer(buffer)) throw new LibraryError('INVALID_REQUEST', '只能复制完整的 PNG 图片')
      // Comes after the check, so that a file which is no PNG costs no turn.
      begin(ghostKey, 'copyImage')
      await clipboard.writePng(buffer)
      return {}
    },
  }
}

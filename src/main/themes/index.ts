/*
 * Connects the folder of local themes to the app's IPC channels. One folder object, built on the
 * home directory and the brand image reader, stands behind listing, writing, opening and
 * importing, so they all work on the same place. Writing and opening answer failures with a result
 * object, while an import rejects with an IPC error.
 */
import path from 'node:path'
import { themeChannels } from '@marnu/maker-shared/channels'
import type { ShellDialogs, ShellOpener } from '../../shell/types'
import { requireObject, requireString } from '../foundation/arguments'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import { assertTrustedAppRendererEvent, type Router } from '../foundation/router'
import { createBrandImages } from './brandImages'
import { importTheme } from './importTheme'
import { parseLocalThemeJson } from './themeFile'
import { createThemesFolder } from './themesFolder'

export interface LocalThemesOptions {
  readonly router: Router
  readonly dialogs: Pick<ShellDialogs, 'openFile'>
  readonly opener: Pick<ShellOpener, 'openPath'>
  readonly homeDir: string
  /**
   * Taken from createBrandImages, so the two signatures can't drift apart.
   */
  readonly findVisibleBounds: Parameters<typeof createBrandImages>[0]
}

/** The user's own themes: files that they write, or that are made from those of other editors. */
export function createLocalThemes(options: LocalThemesOptions): { dispose(): void } {
  const { router, dialogs, opener, homeDir, findVisibleBounds } = options
  const log = createLogger('local-themes')
  const folder = createThemesFolder(path.join(homeDir, '.marnu', 'themes'), log, createBrandImages(findVisibleBounds))

  // What serve returns is handed out as dispose, so the owner must call it to end the service.
  const dispose = router.serve(themeChannels, {
    localThemes: {
      list: folder.list,
      async write(_caller, request) {
        try {
          const { baseId, theme } = requireObject(request, 'request')
          // The theme's own id is dropped; the id to write under comes from baseId.
          const { id: _, ...parsed } = parseLocalThemeJson(theme)
          // Awaited here so that a rejected write reaches the catch and becomes an answer.
          return await folder.write(requireString(baseId, 'baseId'), parsed)
        } catch (error) {
          return { success: false, error: errorText(error) }
        }
      },
      async openDir() {
        try {
          const dir = await folder.create()
          const problem = await opener.openPath(dir)
          // openPath reports trouble as a returned text. Throwing it sends both kinds of failure
          // through the same log line and answer.
          if (problem) throw new Error(problem)
          return { success: true, path: dir }
        } catch (error) {
          log.warn(`Failed to open local themes dir: ${errorText(error)}`)
          return { success: false, error: errorText(error) }
        }
      },
      import: async (caller) => {
        // Comes before the dialog, so a refused caller never gets one to open.
        assertTrustedAppRendererEvent(caller)
        const filters = [{ name: 'VS Code, Obsidian', extensions: ['json', 'jsonc', 'css'] }]
        const file = await dialogs.openFile({ parent: caller.window, filters })
        // Null means that the user closed the dialog without a choice, which is no error.
        return file === null ? null : importTheme(file, folder)
      },
    },
  })
  return { dispose }
}

/*
 * Hands the themes module what it needs of the app, and loads it on demand behind the local theme
 * channels.
 */
import { themeChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'

/** Who uses the app's own colours needs nothing of it. */
export function serveLocalThemes(core: Core, { media }: Data): void {
  const { shell, router } = core
  createOnDemand(core)('local themes', themeChannels, async () => {
    const { createLocalThemes } = await import('../themes')
    return createLocalThemes({
      router,
      dialogs: shell.dialogs,
      opener: shell.opener,
      homeDir: shell.paths.home,
      // Without a codec to load, the answer is undefined instead of an error.
      findVisibleBounds: async (picture) => (await media.loadCodec())?.findVisibleBounds(picture),
    })
  })
}

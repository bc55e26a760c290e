/*
 * Answers one settings request with the folders for user data and logs and the shell's keyHome,
 * read anew at each request, and returns what router.handle gives back.
 */
import { settingsChannels } from '@marnu/maker-shared/channels'
import type { Shell } from '../../../shell/types'
import type { Router } from '../router'

/** Where this installation keeps its things, for the settings page. */
export function registerInstallationFacts({
  shell,
  router,
}: {
  readonly shell: Pick<Shell, 'paths' | 'encryption'>
  readonly router: Pick<Router, 'handle'>
}): () => void {
  return router.handle(settingsChannels.getInstallationFacts, () => ({
    userDataDir: shell.paths.userData,
    logsDir: shell.paths.logs,
    secretStore: shell.encryption.keyHome,
  }))
}

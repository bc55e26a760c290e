/*
 * Answers the requests about session files, with code that is built only when it is wanted. At
 * that moment it is handed the session host, the media, the folder and the hooks into stored
 * records and resting sessions. When an owner opens, a ready step loads it early if that owner's
 * folder exists.
 */
import fs from 'node:fs'
import { sessionShareChannels } from '@marnu/maker-shared/channels'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Sessions as files. Who saves and opens none needs nothing of it. */
export function serveSessionShare(core: Core, data: Data, { coordinator, records, sessionHost }: Sessions): void {
  const { shell, router, accounts, readySteps } = core
  // A function, since the path depends on the owner: each load and each ready step asks anew.
  const folderOfOwner = () => accounts.ownerScopedUserDataPath('session-files')
  const load = createOnDemand(core)(
    'session files',
    sessionShareChannels,
    async () => {
      const { createBundleThread, createSessionShare } = await import('../sessions/share')
      return createSessionShare({
        captureOwner: data.captureOwner,
        router,
        shell,
        thread: createBundleThread(shell.paths.workers),
        folder: folderOfOwner(),
        host: sessionHost,
        media: data.media.files,
        // Read at each call, so that a later change of the root is seen.
        dialogueRoot: () => data.dialogueRoot,
        appVersion: shell.facts.version,
        whileResting: coordinator.changeHistory,
        whenStored: records.whenStored,
      })
    },
    { ofOwner: true },
  )
  // It removes what a crash has left of one.
  accounts.onOwnerOpened(() =>
    readySteps.add('unfinished session files', async () => {
      if (fs.existsSync(folderOfOwner())) await load()
    }),
  )
}

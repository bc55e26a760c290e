/*
 * Keeps the picture store in step with what sessions still need. Requests for pictures and the
 * freeing of unused media are two subsystems that load with their first use; a timer set up once
 * the app is ready wakes the second one only when a cleaning is due. Apart from these, the end of
 * a turn has the pictures of its answers kept in the store, and the messages that changed by it go
 * out to the windows again.
 */
import { mediaChannels, sessionChannels } from '@marnu/maker-shared/channels'
import { createLogger } from '../foundation/logger'
import type { OwnerWork } from '../foundation/ownerWork'
import { runAsBackgroundDbWork } from '../localDb'
import { isCleaningDue } from '../media/cleaningMark'
import { CLEANING_CHECK_MS } from '../media/limits'
import { selectMessages } from '../sessions/rows/messageQueries'
import { toSessionMessage } from '../sessions/rows/storedMessage'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import type { Sessions } from './sessions'

/** Copying and saving pictures, and the upkeep of the store: what nothing names any more leaves it by itself. */
export function serveMedia(core: Core, data: Data, sessions: Sessions): void {
  const { media } = data
  const { shell, router, userDataDir, readySteps, quit } = core
  const log = createLogger('media')
  const workersDir = shell.paths.workers
  const onDemand = createOnDemand(core)
  onDemand('pictures', { pictures: mediaChannels.pictures }, async () => {
    const { servePictureRequests } = await import('../media/givingAway')
    return servePictureRequests({ router, shell })
  })
  const upkeep = onDemand('media upkeep', { mediaStore: mediaChannels.mediaStore }, async () => {
    const { createMediaUpkeep } = await import('../media/unused')
    const made = createMediaUpkeep({ files: media.files, userDataDir, workersDir, router, log })
    // Subscribed while the upkeep loads, so a deletion before that reaches nobody here and doesn't
    // load it either.
    sessions.records.onStatusChanged(({ status }) => {
      if (status === 'deleted') made.forgetUnused()
    })
    return made
  })
  readySteps.add('unused media', () => {
    const look = async () => {
      // The mark is read before upkeep() is called, so a check that finds nothing due never
      // imports the subsystem.
      if (await isCleaningDue(userDataDir)) await (await upkeep()).freeUnused()
    }
    // The first look comes a whole CLEANING_CHECK_MS after this step, not at once. A look that
    // fails is only logged, and the next tick tries again. unref() lets the process end while the
    // timer is pending.
    const timer = setInterval(() => {
      look().catch((error) => log.warn('unused media stays for now', { error }))
    }, CLEANING_CHECK_MS).unref()
    quit.onQuit('unused media', () => clearInterval(timer))
  })
  keepPicturesOfAnswers(core, data, sessions)
}

/** A picture that an answer shows is there as long as the answer, whatever the agent does with the file. */
function keepPicturesOfAnswers(core: Core, { captureOwner, media }: Data, { records }: Sessions): void {
  const { shell, quit, log } = core
  const workersDir = shell.paths.workers
  async function keep(owner: OwnerWork, sessionId: string): Promise<void> {
    // The rows are read from the database below, so what the turn has said must be stored first.
    await records.whenStored()
    const { keepAnswerPictures } = await import('../media/answerPictures')
    const changed = await keepAnswerPictures(owner, { files: media.files, workersDir }, sessionId)
    if (!changed.length) return
    for (const row of await selectMessages(owner.db, sessionId, changed)) {
      owner.push(sessionChannels.localDb.messages.onCreated, { sessionId, message: toSessionMessage(row) })
    }
  }
  records.onTurnEnded(({ id }) => {
    if (quit.isShuttingDown()) return
    // Taken at once, before anything is awaited, so the work stays with the owner whose turn ended
    // even if another one enters meanwhile.
    const owner = captureOwner()
    runAsBackgroundDbWork(() => keep(owner, id)).catch((error) =>
      log.warn('an answer keeps naming its pictures', { sessionId: id, error }),
    )
  })
}

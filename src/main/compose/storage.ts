/*
 * Makes a database smaller before it opens if that was ordered, and answers questions about the
 * space it takes. The order is a state file on disk. beforeOpening finds it, runs the job and
 * keeps the outcome; the file goes only after a window has taken the outcome and afterOpening has
 * let go of what removed tasks had elsewhere. Until then the next start finds the order again.
 */
import { existsSync, rmSync } from 'node:fs'
import { type SlimmingOutcome, type SlimmingProgress, storageChannels } from '@marnu/maker-shared/channels'
import { ownerDatabasePath, slimmingStatePath } from '../localDb/databaseFiles'
import type { Core } from './core'
import type { Data } from './data'
import { createOnDemand } from './onDemand'
import { connectSemanticSearch } from './semanticSearch'
import type { Sessions } from './sessions'

const TELL_AGAIN_MS = 1_000

/** A database is made smaller before it is opened. Who never ordered that pays one look at the disk. */
export function createScheduledSlimming(core: Core) {
  const { shell, router, quit, userDataDir, log } = core
  const { maintenanceRun } = storageChannels.localDb
  // Set while a run is on, so that cancelling or quitting at another time does nothing.
  let running: AbortController | undefined
  let outcome: SlimmingOutcome | null = null
  /** What still follows from the last run. */
  let open: { readonly databasePath: string; readonly left: Set<'telling' | 'letting go'> } | undefined

  // Strikes off one of two duties and removes the order with the last one. If the outcome is taken
  // first, 'letting go' remains and the file stays; once that is settled the set is empty and the
  // file goes. The other order works just as well.
  function settle(what: 'telling' | 'letting go'): void {
    open?.left.delete(what)
    // Also the way out when no run has left anything open, since windows may ask for an outcome at
    // any time.
    if (!open || open.left.size) return
    forgetOrder(open.databasePath)
    open = undefined
  }

  router.serve(maintenanceRun, {
    cancel: () => running?.abort(),
    takeOutcome() {
      // Handed out once: the next question gets null, so a second window doesn't tell the same
      // news again.
      const taken = outcome
      outcome = null
      settle('telling')
      return taken
    },
  })
  quit.onQuit('slimming', () => running?.abort())

  return {
    async beforeOpening(ownerId: string): Promise<void> {
      const databasePath = ownerDatabasePath(userDataDir, ownerId)
      // Without a state file there is no order, and the code for it isn't even imported.
      if (!existsSync(slimmingStatePath(databasePath))) return
      const { runScheduledSlimming, readSlimmingOutcome } = await import('../localDb/slimming')
      running = new AbortController()
      let progress: SlimmingProgress = { phase: 'preparing', progress: 0, cancellable: true }
      // Reads the variable when it is called, so the timer repeats the latest progress and not the
      // first.
      const tell = () => router.push(maintenanceRun.onProgress, progress)
      const timer = setInterval(tell, TELL_AGAIN_MS) // windows open meanwhile
      await runScheduledSlimming({
        shell,
        databasePath,
        logger: log,
        cancel: running.signal,
        onProgress(next) {
          progress = next
          tell()
        },
      })
      clearInterval(timer)
      running = undefined
      outcome = readSlimmingOutcome(databasePath)
      // Both duties start open together. Without an outcome none are added.
      if (outcome) open = { databasePath, left: new Set(['telling', 'letting go']) }
    },
    /** The owners of what the removed tasks had elsewhere let it go. What fails is tried again by the next start. */
    async afterOpening(letGo: () => Promise<void>): Promise<void> {
      if (!open) return
      // If this throws, 'letting go' stays in the set and the state file with it, which is how the
      // next start knows of it.
      await letGo()
      settle('letting go')
    },
  }
}

/**
 * With force, a file that is already gone is no error.
 */
const forgetOrder = (databasePath: string) => rmSync(slimmingStatePath(databasePath), { force: true })

/** What takes space, and how it is freed. */
export function connectStorage(core: Core, data: Data, sessions: Sessions): void {
  const { records } = sessions
  const { shell, userDataDir, router, activeOwner, texts, quit, accounts, log } = core
  createOnDemand(core)('database size', storageChannels.localDb.maintenance, async () => {
    const { serveSlimming } = await import('../localDb/slimming')
    return serveSlimming({
      userDataDir,
      shell,
      router,
      captureOwner: data.captureOwner,
      activeOwner,
      text: texts.t,
      forgetOrder,
      async restart() {
        // False means that the app goes on running. Then no new start is asked for, and the caller
        // learns of it.
        const isEnding = await quit.quitFromTray()
        // Without what the last start was to open.
        if (isEnding) shell.lifecycle.relaunch([])
        return isEnding
      },
    })
  })
  accounts.onOwnerOpened(() => {
    const letGo = async () => {
      // Imported inside, because afterOpening calls this only when a run has left something open.
      const { letGoOfRemovedTasks } = await import('../localDb/slimming')
      await letGoOfRemovedTasks(data.captureOwner().db, {
        deleteTask: (id) => records.changeStatus(id, 'deleted'),
        removeAttachments: data.workspaceFiles.removeAttachments,
      })
    }
    data.slimming.afterOpening(letGo).catch((error) => log.warn('removed tasks have left something behind', { error }))
  })
  connectSemanticSearch(core, data, sessions)
}

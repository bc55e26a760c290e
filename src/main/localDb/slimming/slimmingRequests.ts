/*
 * Answers the settings page: it measures what slimming would free, lets the user pick a backup
 * folder and writes the order for the next start. `scan` keeps its findings here and gives the
 * page an id; `schedule` accepts that id alone, asks for confirmation where something could be
 * regretted, stores the request and restarts the app. Task ids and paths thus come from this
 * process and not from the page. An order that is not followed by a restart is taken back.
 */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import {
  ARCHIVE_AGES,
  type SlimmingChoice,
  type SlimmingOrder,
  type SlimmingScan,
  storageChannels,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { AppWindow, Shell } from '../../../shell/types'
import { requireBoolean, requireObject, requireString } from '../../foundation/arguments'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { HostText } from '../../foundation/types'
import { runAsBackgroundDbWork } from '../background'
import { ownerDatabasePath } from '../databaseFiles'
import type { DbClient } from '../types'
import { measureDatabaseCopies, removeDatabaseCopies } from './databaseCopies'
import { monthsAgo, oldTaskCondition } from './oldTasks'
import { type DbSlimmingRequest, writeSlimmingState } from './slimmingRecords'

export interface SlimmingOptions {
  readonly userDataDir: string
  readonly shell: Pick<Shell, 'dialogs'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly activeOwner: () => string | null
  readonly text: HostText
  /** Ends the app and starts it again. False when the user wants it to go on. */
  readonly restart: () => Promise<boolean>
  /** Takes the order back that was just written. */
  readonly forgetOrder: (databasePath: string) => void
}

/**
 * What a scan can know. The two backup fields come with the order.
 */
type ScannedRequest = Omit<DbSlimmingRequest, 'backupEnabled' | 'backupDirectory'>

/** What the settings ask about the size of the database. The work itself waits for the next start. */
export function serveSlimming(options: SlimmingOptions): { dispose(): void } {
  const { userDataDir, shell, router, captureOwner, activeOwner, text } = options
  /** Only the last one counts: the page shows no other. */
  let lastScan: ScannedRequest | undefined
  // Set while an order is being handled, confirmation included, so that a second click cannot open
  // another dialog or write another order.
  let isScheduling = false
  // Grant ids and the folders the user has picked for them. The page can hand back only an id, so
  // it cannot name a folder that was never chosen in the dialog.
  const backupDirectories = new Map<string, string>()

  function ownDatabase() {
    const ownerId = activeOwner()
    if (ownerId === null) throwIpcError('PRECONDITION_FAILED', 'no data owner is active')
    return { ownerId, databasePath: ownerDatabasePath(userDataDir, ownerId) }
  }

  async function scan(choice: SlimmingChoice): Promise<SlimmingScan> {
    // The client and the path are both taken before the first wait, so they belong to the same
    // moment. `schedule` compares the owner again, as it may have changed since.
    const { db } = captureOwner()
    const own = ownDatabase()
    const found = await runAsBackgroundDbWork(() => findOldTasks(db, choice))
    const { counts, taskIds, usedBefore, bytes: beforeBytes } = found
    const reclaimableBytes = Math.round(beforeBytes * found.share)
    const { archiveAgeMonths } = choice
    const id = randomUUID()
    // Set only after the queries have succeeded: a scan that fails leaves the one before it valid.
    lastScan = {
      id,
      ...own,
      ...counts,
      userDataDir,
      archiveAgeMonths,
      taskIds,
      usedBefore,
      beforeBytes,
      reclaimableBytes,
    }
    return { scanId: id, ...counts, beforeBytes, reclaimableBytes }
  }

  async function schedule(parent: AppWindow | undefined, order: SlimmingOrder): Promise<boolean> {
    // A newer scan has another id, and another owner has another database. In both cases the page
    // shows figures that no longer hold, and it has to scan again.
    const scanned = lastScan?.id === order.scanId && lastScan.ownerId === activeOwner() ? lastScan : undefined
    if (!scanned) return throwIpcError('PRECONDITION_FAILED', 'the scan is no longer valid')
    const { backupEnabled, backupDirectoryGrantId: grant } = order
    // A grant counts only when a backup is wanted. An unknown one is refused below, because going
    // on would put the backup in a folder the user did not choose.
    const backupDirectory = grant && backupEnabled ? backupDirectories.get(grant) : undefined
    if (grant && backupEnabled && !backupDirectory)
      throwIpcError('PERMISSION_DENIED', 'the backup folder was not picked')
    const warnings = [
      ...(scanned.activeTaskCount ? [text('storage.slimming.confirmActive', { count: scanned.activeTaskCount })] : []),
      ...(backupEnabled ? [] : [text('storage.slimming.confirmNoBackup')]),
    ]
    // With a backup and no active tasks there is nothing to warn of, and the restart follows
    // without a question.
    if (warnings.length) {
      const answer = await shell.dialogs.showMessageBox({
        type: 'warning',
        message: text('storage.slimming.confirmTitle'),
        detail: warnings.join('\n\n'),
        buttons: [text('storage.slimming.cancel'), text('storage.slimming.restart')],
        defaultId: 0,
        cancelId: 0,
        ...(parent && { parent }),
      })
      // The answer is the index of the button: 1 is the restart. Closing the dialog gives 0, the
      // same as cancelling.
      if (answer !== 1) return false
    }
    const request = { ...scanned, backupEnabled, ...(backupDirectory && { backupDirectory }) }
    // Must be on disk before the restart, since the next start learns of the order from this file
    // alone.
    await writeSlimmingState({ phase: 'scheduled', request })
    let isRestarting = false
    try {
      isRestarting = await options.restart()
    } finally {
      // Also reached when `restart` throws. Otherwise the order would stay and be carried out at
      // some later start the user did not connect with it.
      if (!isRestarting) options.forgetOrder(scanned.databasePath)
    }
    return isRestarting
  }

  const stop = router.serve(storageChannels.localDb.maintenance, {
    scan: (_caller, choice) => scan(requireChoice(choice)),
    async schedule(caller, order) {
      if (isScheduling) return { scheduled: false }
      isScheduling = true
      try {
        const window = caller.kind === 'window' ? caller.window : undefined
        // The order is checked inside the `try`, so that a malformed one also clears
        // `isScheduling`.
        return { scheduled: await schedule(window, requireOrder(order)) }
      } finally {
        isScheduling = false
      }
    },
    async chooseBackupDirectory(caller) {
      const title = text('storage.slimming.backupFolderTitle')
      const parent = caller.kind === 'window' && { parent: caller.window }
      const directory = await shell.dialogs.openDirectory({ title, ...parent })
      if (directory === null) return null
      const grantId = randomUUID()
      backupDirectories.set(grantId, path.resolve(directory))
      return { grantId, path: directory }
    },
    measureCopies: () => measureDatabaseCopies(ownDatabase().databasePath),
    removeCopies: () => removeDatabaseCopies(ownDatabase().databasePath),
  })
  return { dispose: stop }
}

/**
 * Finds the tasks that would go and estimates the share of the file they take up. The limit is
 * returned as well, so that the run can apply the same one later.
 */
async function findOldTasks(db: DbClient, { archiveAgeMonths, includeActiveTasks }: SlimmingChoice, now = Date.now()) {
  const usedBefore = monthsAgo(archiveAgeMonths, now)
  const { sql, params } = oldTaskCondition({ usedBefore, withActive: includeActiveTasks })
  const tasks = await db.query<{ id: string; status: string; messages: number }>(
    `SELECT id, status, (SELECT count(*) FROM messages WHERE session_id = sessions.id) AS messages
     FROM sessions WHERE ${sql}`,
    params,
  )
  // SQLite divides integers without a fraction, so `1.0 *` is needed to get the free pages as a
  // part of 1.
  const size = await db.queryOne<{ bytes: number; free: number; messages: number }>(
    `SELECT page_count * page_size AS bytes, 1.0 * freelist_count / page_count AS free,
       (SELECT count(*) FROM messages) AS messages
     FROM pragma_page_count, pragma_page_size, pragma_freelist_count`,
  )
  const countOf = (status: string) => tasks.filter((task) => task.status === status).length
  const messageCount = tasks.reduce((sum, { messages }) => sum + messages, 0)
  // Example for the share below: with a fifth of the pages free and 300 of 1,200 messages found,
  // it is 0.2 + 0.8 * 300 / 1,200 = 0.4, so a file of 10 MB would lose about 4 MB. This takes
  // messages to be of equal size. Without any messages only the gaps count, which also avoids a
  // division by zero.
  const { bytes = 0, free = 0, messages = 0 } = size ?? {}
  return {
    bytes,
    usedBefore,
    taskIds: tasks.map(({ id }) => id),
    counts: {
      activeTaskCount: countOf('active'),
      archivedTaskCount: countOf('archived'),
      deletedTaskCount: countOf('deleted'),
      messageCount,
    },
    /** Gaps, and the part of the rest that these messages are. */
    share: free + (messages ? ((1 - free) * messageCount) / messages : 0),
  }
}

function requireChoice(value: unknown): SlimmingChoice {
  const { archiveAgeMonths, includeActiveTasks } = requireObject(value, 'choice')
  // Returns the entry of the list and not the caller's value, which gives the result its narrow
  // type.
  const age = ARCHIVE_AGES.find((known) => known === archiveAgeMonths)
  if (!age) return throwIpcError('INVALID_PARAMS', `archiveAgeMonths must be one of ${ARCHIVE_AGES.join('/')}`)
  return { archiveAgeMonths: age, includeActiveTasks: requireBoolean(includeActiveTasks, 'includeActiveTasks') }
}

function requireOrder(value: unknown): SlimmingOrder {
  // A missing grant stays out of the result, while one that is present must be a string. Whether
  // it is known is for `schedule` to decide.
  const { scanId, backupEnabled, backupDirectoryGrantId: grant } = requireObject(value, 'order')
  return {
    scanId: requireString(scanId, 'scanId'),
    backupEnabled: requireBoolean(backupEnabled, 'backupEnabled'),
    ...(grant !== undefined && { backupDirectoryGrantId: requireString(grant, 'backupDirectoryGrantId') }),
  }
}

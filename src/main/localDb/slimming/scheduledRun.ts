import fs from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'
import type { SlimmingOutcome, SlimmingProgress } from '@marnu/maker-shared/channels'
import type { Helper, Shell } from '../../../shell/types'
import { errorText } from '../../foundation/errorCode'
import { isProcessAlive } from '../../foundation/processIdentity'
import type { Logger } from '../../foundation/types'
import { slimmingStatePath } from '../databaseFiles'
import { resolveSqliteVecPath } from '../vectorExtensionPath'
import { forkDbSlimmingHelperProcess } from './helperProcess'
import { isProgressMessage, type SlimmingProcessMessage, type SlimmingProcessRequest } from './processMain'
import { maintenancePaths, removeRunFiles } from './slimmingPaths'
import { failedResult, readSlimmingState, type SlimmingState, writeSlimmingState } from './slimmingRecords'

export interface ScheduledRunOptions {
  readonly shell: Pick<Shell, 'startHelper'>
  readonly databasePath: string
  readonly onProgress: (progress: SlimmingProgress) => void
  readonly logger: Logger
  /** The user takes the order back. Too late once the new database is being put in its place. */
  readonly cancel: AbortSignal
}

/**
 * Does what was ordered before the app started anew, or ends what a killed run has begun. The database may be opened
 * when this resolves, and is whole whatever has happened. It never fails.
 */
export async function runScheduledSlimming(options: ScheduledRunOptions): Promise<void> {
  const { databasePath, logger, cancel } = options
  try {
    const read = () => readSlimmingState(databasePath)
    let state = read()
    if (!state) fs.rmSync(slimmingStatePath(databasePath), { force: true })
    // A second process ends what the first one died of, and only that.
    for (let attempt = 0; attempt < 2 && state && state.phase !== 'done'; attempt++) {
      await endWorker(state)
      await runHelper(state, options)
      state = read()
      if (cancel.aborted && state && state.phase !== 'done' && state.phase !== 'replacing') {
        removeRunFiles(maintenancePaths(state.request))
        fs.rmSync(slimmingStatePath(databasePath), { force: true })
        return
      }
      if (state?.phase === 'scheduled') await writeSlimmingState({ ...state, phase: 'working' })
    }
    if (state && state.phase === 'working') await giveUp(state)
  } catch (error) {
    logger.error('the database was not made smaller', { error: errorText(error) })
  }
}

async function runHelper(state: SlimmingState, options: ScheduledRunOptions): Promise<void> {
  const { shell, onProgress, logger, cancel } = options
  const helper: Helper = forkDbSlimmingHelperProcess(shell)
  const tell = (request: SlimmingProcessRequest) => helper.send(request)
  const end = () => helper.kill()
  const ended = new Promise<void>((resolve) => helper.on('exit', () => resolve()))
  helper.on('message', (value) => {
    if (isProgressMessage(value)) return onProgress(value.progress)
    const message = value as Exclude<SlimmingProcessMessage, { type: 'progress' }>
    if (message.type === 'log') logger[message.level](JSON.stringify(message.payload))
    else if (message.type === 'commit-ready') {
      cancel.removeEventListener('abort', end)
      if (!cancel.aborted) tell({ type: 'commit' })
    } else {
      if (message.type === 'error') logger.error('the database cleanup failed', message.error)
      end()
    }
  })
  cancel.addEventListener('abort', end)
  if (cancel.aborted) end()
  tell({ type: 'run', state, sqliteVecExtensionPath: resolveSqliteVecPath() })
  await ended
  cancel.removeEventListener('abort', end)
}

/** It goes on for a while when the app was killed, and must not meet the next one. */
async function endWorker({ worker }: SlimmingState): Promise<void> {
  while (worker && (await isProcessAlive(worker.pid, worker.startIdentity))) {
    process.kill(worker.pid, 'SIGKILL')
    await delay(20)
  }
}

/** No process could do it. */
async function giveUp({ request }: SlimmingState): Promise<void> {
  removeRunFiles(maintenancePaths(request))
  await writeSlimmingState({ phase: 'done', request, result: failedResult(request, 'interrupted', true) })
}

/** What the user should hear of the last run; null when there was none. */
export function readSlimmingOutcome(databasePath: string): SlimmingOutcome | null {
  const result = readSlimmingState(databasePath)?.result
  if (!result) return null
  if (result.status === 'failed') return { status: 'failed', reason: result.reason }
  const { activeTaskCount = 0, archivedTaskCount, deletedTaskCount, reclaimedBytes, backupPath = null } = result
  const taskCount = activeTaskCount + archivedTaskCount + deletedTaskCount
  return { status: 'completed', taskCount, reclaimedBytes, backupPath }
}

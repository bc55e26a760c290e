/*
 * Runs slimming inside a helper process and turns its hooks into messages to the host. A run
 * request starts the work, which posts progress and log entries on the way. Before the database is
 * replaced it posts commit-ready and waits until the host sends commit. The last message is a
 * result or an error.
 */
import type { SlimmingProgress } from '@marnu/maker-shared/channels'
import { SLIMMING_PHASES } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../foundation/errorCode'
import type { Report } from '../databaseFiles'
import { loadSqliteVec } from '../vectorExtension'
import { runSlimming } from './runSlimming'
import type { DbSlimmingResultRecord, SlimmingState } from './slimmingRecords'

export type SlimmingProcessRequest =
  | { readonly type: 'run'; readonly state: SlimmingState; readonly sqliteVecExtensionPath?: string | undefined }
  | { readonly type: 'commit' }

export type SlimmingProcessMessage =
  | { readonly type: 'progress'; readonly progress: SlimmingProgress }
  | { readonly type: 'commit-ready' }
  | { readonly type: 'result'; readonly outcome: DbSlimmingResultRecord }
  | { readonly type: 'error'; readonly error: { readonly message: string; readonly stack?: string } }
  | { readonly type: 'log'; readonly level: Parameters<Report>[0]; readonly payload: Parameters<Report>[1] }

export function isProgressMessage(value: unknown): value is Extract<SlimmingProcessMessage, { type: 'progress' }> {
  if (!isRecord(value) || value.type !== 'progress' || !isRecord(value.progress)) return false
  const { phase, progress, cancellable } = value.progress
  // Refuses unknown phases, and NaN, infinite or non-number progress. The range of the number is
  // not checked.
  return (
    SLIMMING_PHASES.some((known) => known === phase) && Number.isFinite(progress) && typeof cancellable === 'boolean'
  )
}

/** Answers the function that takes the host's messages. It posts exactly one result or error. */
export function runSlimmingProcessMain(post: (message: SlimmingProcessMessage) => void) {
  // Does nothing until the run waits for its go-ahead, so a commit that comes earlier has no
  // effect and is not remembered.
  let commit = () => {}
  const log: Report = (level, payload) => post({ type: 'log', level, payload })

  async function run({ state, sqliteVecExtensionPath }: Extract<SlimmingProcessRequest, { type: 'run' }>) {
    try {
      const outcome = await runSlimming(state, {
        log,
        loadVectorExtension(connection) {
          // Without a path, or when loading fails, the run goes on without the extension; a
          // failure is only logged.
          if (!sqliteVecExtensionPath) return
          const status = loadSqliteVec(connection, sqliteVecExtensionPath)
          if (status.loaded) return
          log('warn', { event: 'database cleanup process could not load sqlite-vec', error: status.error })
        },
        onProgress: (progress) => post({ type: 'progress', progress }),
        beforeReplacement: () =>
          new Promise((resolve) => {
            // Stored before commit-ready is posted, so that even an immediate answer finds the
            // function that resolves the wait.
            commit = resolve
            post({ type: 'commit-ready' })
          }),
      })
      post({ type: 'result', outcome })
    } catch (error) {
      // False or empty when there is no stack, and the message then has no stack key.
      const stack = error instanceof Error && error.stack
      post({ type: 'error', error: { message: errorText(error), ...(stack && { stack }) } })
    }
  }

  return (request: SlimmingProcessRequest): void => {
    // Run is not awaited, since it handles its own errors and a commit must be able to arrive
    // while it waits.
    if (request.type === 'commit') commit()
    else void run(request)
  }
}

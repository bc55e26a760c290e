import {
  type SubagentRun,
  type SubagentRunDetail,
  type SubagentRunPage,
  subagentChannels,
  type TaskOutputTail,
} from '@marnu/maker-shared/channels'
import { parseJsonRecord, isRecord, textOf } from '@marnu/maker-shared/records'
import { type ObservedTask, type TaskOutput } from '@marnu/maker-shared/subagents'
import type { LiveSession } from '../../engine'
import { requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { parseActivity } from './activity'
import { parseCapabilities } from './capabilities'
import { decodeCursor, encodeCursor } from './cursor'
import { RUN_PAGE } from './limits'
import { RunRecorder } from './recorder'
import { type DescribedRun, listRows, resolveDetailRow } from './storedRuns'

export interface SubagentRunsOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly getSession: (sessionId: string) => TaskReader | undefined
  readonly logger?: Logger
}

/** A live session whose agent may tell what its commands write. */
interface TaskReader extends Pick<LiveSession, 'hasBackgroundTask'> {
  readTaskOutput?(taskId: string): Promise<TaskOutput | null>
}

export interface SubagentRuns {
  /** What an agent tells of a subagent, in the order in which it does. */
  observe(sessionId: string, update: ObservedTask): void
  /** Writes what is not written yet. */
  dispose(): Promise<void>
}

/** The subagents of each session: they are recorded while they work, and found again after a restart. */
export function createSubagentRuns(options: SubagentRunsOptions): SubagentRuns {
  const { captureOwner, router, getSession, logger = createLogger('subagent-runs') } = options
  const recorder = new RunRecorder({ captureOwner, logger })

  /** Nobody noted the end of a subagent whose process went away with the app. */
  const describe = (sessionId: string, row: DescribedRun): SubagentRun => {
    const { id, provider, parentToolUseId, startedAt, updatedAt } = row
    const last = parseActivity(row.activity).at(-1)
    const isAlive = getSession(sessionId)?.hasBackgroundTask() === true || isTurnRunning(getSession(sessionId))
    const status = last?.status === 'running' && !isAlive ? 'stopped' : (last?.status ?? 'stopped')
    return { id, provider, parentToolUseId, title: titleOf(row), status, startedAt, updatedAt }
  }

  const stopServing = router.serve(subagentChannels, {
    maker: {
      subagents: {
        async list(_, session, cursor): Promise<SubagentRunPage> {
          const sessionId = requireString(session, 'sessionId')
          const after = decodeCursor(cursor === undefined ? undefined : requireString(cursor, 'cursor'))
          const rows = await listRows(captureOwner().db, sessionId, after)
          const shown = rows.slice(0, RUN_PAGE)
          const last = shown.at(-1)
          return {
            runs: shown.map((row) => describe(sessionId, row)),
            nextCursor: rows.length > RUN_PAGE && last ? encodeCursor(last) : null,
          }
        },
        async get(_, session, name): Promise<SubagentRunDetail | null> {
          const sessionId = requireString(session, 'sessionId')
          const row = await resolveDetailRow(captureOwner().db, sessionId, requireString(name, 'runIdOrAlias'))
          return (
            row && {
              ...describe(sessionId, row),
              prompt: promptOf(row),
              capabilities: parseCapabilities(row.capabilities),
              activity: parseActivity(row.activity),
            }
          )
        },
      },
      async readBackgroundTaskOutputTail(_, session, task): Promise<TaskOutputTail> {
        const taskId = requireString(task, 'taskId')
        const live = getSession(requireString(session, 'sessionId'))
        try {
          const output = await live?.readTaskOutput?.(taskId)
          return output ? { ok: true, ...output } : { ok: false, reason: 'not-running' }
        } catch (error) {
          logger.info('the output of a command could not be read', { taskId, error })
          return { ok: false, reason: 'unreadable' }
        }
      },
    },
  })
  return {
    observe: (sessionId, update) => recorder.observe(sessionId, update),
    async dispose() {
      stopServing()
      await recorder.flush()
    },
  }
}

import {
  type SubagentRunDetail,
  type SubagentRunPage,
  subagentChannels,
  type TaskOutputTail,
} from '@marnu/maker-shared/channels'
import type { ObservedTask, TaskOutput } from '@marnu/maker-shared/subagents'
import type { LiveSession } from '../../engine'
import { requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { decodeCursor, encodeCursor } from './cursor'
import { describeRun, readDetail } from './describe'
import { RUN_PAGE } from './limits'
import { RunRecorder } from './recorder'
import { type DescribedRun, listRows } from './storedRuns'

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

  const isWorkingIn = (sessionId: string) => (row: DescribedRun) => recorder.isWorking(sessionId, row)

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
            runs: shown.map((row) => describeRun(row, isWorkingIn(sessionId))),
            nextCursor: rows.length > RUN_PAGE && last ? encodeCursor(last) : null,
          }
        },
        get(_, session, name): Promise<SubagentRunDetail | null> {
          const sessionId = requireString(session, 'sessionId')
          const runIdOrAlias = requireString(name, 'runIdOrAlias')
          return readDetail(captureOwner().db, sessionId, runIdOrAlias, isWorkingIn(sessionId))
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

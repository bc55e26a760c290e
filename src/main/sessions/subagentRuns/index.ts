/*
 * Serves the requests about subagents and passes what agents tell of them to the recorder. Listing
 * and reading combine stored rows with the recorder's knowledge of who is working now, since a row
 * alone can't tell whether a run outlived a restart. Resuming finds the stored run, wakes its
 * session, hands the prompt to the agent and then stores it as a message. The recorder is shared
 * by all sessions, so disposing must wait for its last writes.
 */
import {
  type SubagentRunDetail,
  type SubagentRunPage,
  subagentChannels,
  type TaskOutputTail,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ObservedTask, TaskOutput } from '@marnu/maker-shared/subagents'
import { createId } from '@paralleldrive/cuid2'
import type { LiveSession } from '../../engine'
import { requireString } from '../../foundation/arguments'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { Logger } from '../../foundation/types'
import { repeatAfterLoss } from '../../localDb'
import { storeMessage } from '../persister/storeMessage'
import { describeRun, readDetail } from './describeRun'
import { RUN_PAGE, TEXT_LIMITS } from './limits'
import { parseCapabilities } from './runCapabilities'
import { decodeCursor, encodeCursor } from './runCursor'
import { RunRecorder } from './runRecorder'
import { type DescribedRun, listRows, resolveDetailRow } from './storedRuns'

export interface SubagentRunsOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly getSession: (sessionId: string) => TaskReader | undefined
  /** The live session, whose agent starts for it where that has ended. */
  readonly wakeSession: (sessionId: string) => Promise<TaskResumer>
  /** Resolves when the conversations hold what was said until now. */
  readonly whenStored: () => Promise<void>
  readonly logger?: Logger
}

/** A live session whose agent may tell what its commands write. */
interface TaskReader extends Pick<LiveSession, 'hasBackgroundTask'> {
  readTaskOutput?(taskId: string): Promise<TaskOutput | null>
}

interface TaskResumer {
  /** Answers null when there is nothing to go on with. `toolUseId`: the call that began it. */
  resumeBackgroundTask(taskId: string, prompt: string, options: { readonly toolUseId?: string }): Promise<unknown>
}

export interface SubagentRuns {
  /** What an agent tells of a subagent, in the order in which it does. */
  observe(sessionId: string, update: ObservedTask): void
  /** Writes what is not written yet. */
  dispose(): Promise<void>
}

/** The subagents of each session: they are recorded while they work, and found again after a restart. */
export function createSubagentRuns(options: SubagentRunsOptions): SubagentRuns {
  const { captureOwner, router, getSession, wakeSession, whenStored, logger = createLogger('subagent-runs') } = options
  const recorder = new RunRecorder({ captureOwner, logger })

  // The recorder knows runs by session as well, while describeRun asks with the row alone, so the
  // session is bound here.
  const isWorkingIn = (sessionId: string) => (row: DescribedRun) => recorder.isWorking(sessionId, row)

  const stopServing = router.serve(subagentChannels, {
    maker: {
      subagents: {
        async list(_, session, cursor): Promise<SubagentRunPage> {
          const sessionId = requireString(session, 'sessionId')
          const after = decodeCursor(cursor === undefined ? undefined : requireString(cursor, 'cursor'))
          const rows = await listRows(captureOwner().db, sessionId, after)
          // A row beyond the page only shows that more follows. With 51 rows, 50 are shown and the
          // cursor is made from the 50th; with exactly 50 there is no cursor.
          const shown = rows.slice(0, RUN_PAGE)
          const last = shown.at(-1)
          return {
            runs: shown.map((row) => describeRun(row, isWorkingIn(sessionId))),
            nextCursor: rows.length > RUN_PAGE && last ? encodeCursor(last) : null,
          }
        },
        async get(_, session, name): Promise<SubagentRunDetail | null> {
          const sessionId = requireString(session, 'sessionId')
          const runIdOrAlias = requireString(name, 'runIdOrAlias')
          // Its call keeps what it took.
          await whenStored()
          // The owner is captured after the wait, so the database is that of the owner who is
          // current by then.
          return readDetail(captureOwner().db, sessionId, runIdOrAlias, isWorkingIn(sessionId))
        },
        async resume(_, session, name, words) {
          const sessionId = requireString(session, 'sessionId')
          const runIdOrAlias = requireString(name, 'runIdOrAlias')
          const prompt = requireString(words, 'prompt', { maxLength: TEXT_LIMITS.prompt }).trim()
          // One owner for the whole call: waking the session takes time, and the prompt must go to
          // the database in which the run was found.
          const owner = captureOwner()
          const run = await resolveDetailRow(owner.db, sessionId, runIdOrAlias)
          if (!run || !parseCapabilities(run.capabilities).resume) {
            throwIpcError('UNSUPPORTED_CAPABILITY', 'this subagent can not go on')
          }
          // Taken before the agent is woken, so the prompt is dated ahead of whatever the agent
          // answers to it.
          const createdAt = Date.now()
          const { parentToolUseId, logicalAgentId } = run
          const live = await wakeSession(sessionId)
          const known = parentToolUseId ? { toolUseId: parentToolUseId } : {}
          const task = await live.resumeBackgroundTask(logicalAgentId, prompt, known)
          // Thrown before anything is stored, so a prompt that reached no subagent leaves no
          // message behind.
          if (!task) throwIpcError('NOT_FOUND', 'nothing is left of this subagent to go on with')
          // The stored prompt refers to its subagent by this call. Without one the subagent still
          // goes on, but no message is written.
          if (!parentToolUseId) return
          // Built once, outside the repeated function, so that another attempt stores the same
          // clientId and time instead of a second message.
          const message = { clientId: createId(), role: 'task_prompt', content: prompt, createdAt } as const
          await repeatAfterLoss(() => storeMessage(owner, { sessionId, ...message, agentMeta: { parentToolUseId } }))
        },
      },
      // Bad arguments throw, but trouble with the output becomes an answer. No live session, a
      // session that can't read output and a null result all give 'not-running'; a failed read
      // gives 'unreadable'.
      async readBackgroundTaskOutputTail(_, session, task): Promise<TaskOutputTail> {
        const taskId = requireString(task, 'taskId')
        const live = getSession(requireString(session, 'sessionId'))
        try {
          // Awaited inside the try, because a promise returned as it is would reject past the
          // catch.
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
      // No new requests are taken while the recorder writes what it still holds. Without the
      // flush, news waiting for the timer would be lost.
      stopServing()
      await recorder.flush()
    },
  }
}

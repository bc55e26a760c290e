import { createAppInput } from '@marnu/maker-shared/appInput'
import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { createId } from '@paralleldrive/cuid2'
import type { InputCoordinator } from '../engine'
import type { SessionRecords } from '../sessions'
import type { RunContext } from './scheduler'
import type { RunEnd } from './store'

export interface AskAgentDeps {
  readonly coordinator: Pick<
    InputCoordinator,
    'ensureQueueRestored' | 'enqueue' | 'drop' | 'stop' | 'onProjection' | 'getProjection'
  >
  readonly records: Pick<SessionRecords, 'onTurnEnded' | 'whenStored'>
  /** What the agent has said last in a session. */
  readonly readLastAnswer: (sessionId: string) => Promise<string | null>
}

interface Question {
  readonly sessionId: string
  readonly schedule: ScheduleRecord
  readonly createOpts: SessionCreateOptions
  readonly context: RunContext
}

/** Puts the prompt of a schedule into the queue of a session, and waits for the end of its turn. */
export async function askAgent(deps: AskAgentDeps, question: Question): Promise<RunEnd> {
  const { coordinator, records, readLastAnswer } = deps
  const { sessionId, context } = question
  const { signal } = context
  await coordinator.ensureQueueRestored(sessionId)
  signal.throwIfAborted()
  const input = toInput(question)
  const { clientId } = input
  const end = await new Promise<RunEnd>((resolve, reject) => {
    let hasBegun = false
    const unsubscribe = [
      coordinator.onProjection((projection) => {
        if (projection.sessionId !== sessionId) return
        const { activeClientId, pendingQueue, recovery, error } = projection
        if (activeClientId === clientId) hasBegun = true
        else if (!hasBegun && recovery?.clientId === clientId && error) {
          settle({ status: 'failed', errorMsg: error })
          // The next run says it anew.
          coordinator.drop(sessionId, clientId)
        } else if (!hasBegun && !pendingQueue.some((waiting) => waiting.clientId === clientId)) {
          settle({ status: 'aborted', errorMsg: 'The message was removed before the agent had it.' })
        }
      }),
      records.onTurnEnded(({ id }, { kind, message, willResume }) => {
        if (id !== sessionId || !hasBegun || willResume) return
        if (kind === 'done') settle({ status: 'success' })
        else if (kind === 'cancelled') settle({ status: 'aborted', errorMsg: 'The turn was stopped.' })
        else settle({ status: 'failed', errorMsg: message ?? 'The agent failed.' })
      }),
    ]
    const settle = (result: RunEnd) => {
      for (const stop of unsubscribe) stop()
      signal.removeEventListener('abort', abort)
      resolve(result)
    }
    const abort = () => {
      for (const stop of unsubscribe) stop()
      if (hasBegun) coordinator.stop(sessionId).catch(() => undefined)
      else coordinator.drop(sessionId, clientId)
      reject(signal.reason)
    }
    signal.addEventListener('abort', abort, { once: true })
    coordinator.enqueue(sessionId, input)
  })
  if (end.status !== 'success') return end
  await records.whenStored()
  return { ...end, resultText: await readLastAnswer(sessionId) }
}

function toInput({ schedule, createOpts, context }: Question): QueuedAgentInput {
  const { id: scheduleId, prompt } = schedule
  return createAppInput({
    clientId: createId(),
    text: prompt + buildScheduledRunContextInstruction(schedule, context),
    kept: prompt,
    createOpts,
    origin: { kind: 'scheduler', scheduleId, runId: context.runId },
  })
}

/** Tells the agent when it was called: it may begin later. */
function buildScheduledRunContextInstruction({ id, name, timezone }: ScheduleRecord, { firedAt }: RunContext): string {
  // Swedish writes dates as ISO does.
  const wall = new Date(firedAt).toLocaleString('sv-SE', { timeZone: timezone }).replace(' ', 'T')
  return [
    '',
    '',
    '---',
    '[Scheduled run context]',
    `schedule: ${JSON.stringify(name)} (${id})`,
    `firedAtEpochMs: ${firedAt}`,
    `firedAtUtc: ${new Date(firedAt).toISOString()}`,
    `firedAtInScheduleTimezone: ${wall}[${timezone}]`,
    'These timestamps identify when this run was triggered, not when a queued run started processing. Use the task instructions to determine the requested time range.',
  ].join('\n')
}

import { createAppInput } from '@marnu/maker-shared/appInput'
import { authorityOf, passOn } from '@marnu/maker-shared/authority'
import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { createId } from '@paralleldrive/cuid2'
import type { InputCoordinator } from '../engine'
import type { SessionRecords } from '../sessions'
import { clearLeftovers, type FollowInputDeps, followInput } from './followInput'
import { type OpenQuestionsDeps, watchQuestions } from './openQuestions'
import type { RunContext } from './scheduler'
import type { RunEnd } from './scheduleStore'

export interface AskAgentDeps extends OpenQuestionsDeps {
  readonly coordinator: FollowInputDeps['coordinator'] & Pick<InputCoordinator, 'ensureQueueRestored'>
  readonly records: FollowInputDeps['records'] & Pick<SessionRecords, 'whenStored' | 'questions' | 'endQuiet'>
  /** What the agent has said last in a session, since the message with this client id. */
  readonly readLastAnswer: (sessionId: string, since: string) => Promise<string | null>
}

interface Question {
  readonly sessionId: string
  readonly schedule: ScheduleRecord
  readonly createOpts: SessionCreateOptions
  readonly context: RunContext
  /** The end of the app has cut off the run before this one, in the same session. */
  readonly wasCutOff: boolean
}

/** Puts the prompt of a schedule into the queue of a session, and waits for the end of its turn. */
export async function askAgent(deps: AskAgentDeps, question: Question): Promise<RunEnd> {
  const { coordinator, records, readLastAnswer } = deps
  const { sessionId, context, wasCutOff } = question
  await coordinator.ensureQueueRestored(sessionId)
  context.signal.throwIfAborted()
  clearLeftovers(deps, sessionId, wasCutOff)
  /** It may wait for its turn and for the user: it works again when neither is left. */
  const reasons = new Set<string>()
  const waitFor = (reason: 'turn' | 'user') => (isWaiting: boolean) => {
    if (isWaiting) reasons.add(reason)
    else reasons.delete(reason)
    context.setWaiting(reasons.size > 0)
  }
  /** Until then the session asks about what the user wants of it, and he may take his time. */
  let isOwnTurn = false
  const stopWatching = watchQuestions(deps, sessionId, { isOwnTurn: () => isOwnTurn, setWaiting: waitFor('user') })
  const setWaiting = (isWaiting: boolean) => {
    isOwnTurn = !isWaiting
    waitFor('turn')(isWaiting)
  }
  const follower = { signal: context.signal, setWaiting }
  const input = toInput(question)
  const end = await followInput(deps, sessionId, input, follower).finally(stopWatching)
  if (end.status !== 'success') return end
  await records.whenStored()
  return { ...end, resultText: await readLastAnswer(sessionId, input.clientId) }
}

function toInput({ schedule, createOpts, context }: Question): QueuedAgentInput {
  const { id: scheduleId, name: label, prompt } = schedule
  return createAppInput({
    // The user has set it up, or confirmed it.
    authority: passOn('app', authorityOf('user')),
    clientId: createId(),
    text: prompt + buildScheduledRunContextInstruction(schedule, context) + buildSilentRunInstruction(schedule),
    kept: prompt,
    createOpts,
    origin: {
      kind: 'scheduler',
      scheduleId,
      runId: context.runId,
      label,
      ...(isQuiet(schedule) && { isQuiet: true }),
    },
  })
}

/** In a conversation of the user, what has nothing for him would only be in the way. */
const isQuiet = ({ silentWhenIdle, targetSessionId, persistentSession }: ScheduleRecord) =>
  silentWhenIdle && targetSessionId !== null && !persistentSession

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

function buildSilentRunInstruction(schedule: ScheduleRecord): string {
  if (!schedule.silentWhenIdle) return ''
  const call = 'call marnu_scheduler call_tool({ name: "schedule_notify_current_run", args: {} })'
  const instruction = isQuiet(schedule)
    ? `Successful checks without changes stay quiet. Do not announce checks or routine progress. If there is a new actionable result, a check failure, or this is an explicit reminder/scheduled delivery, ${call}, then write the concise final report. Only that final report is published.`
    : `Successful runs do not notify by default. Chat instructions, progress, tool activity and results remain visible in the task. If this run needs user attention, ${call}.`
  return ['', '', '---', '[Silent scheduled run]', instruction].join('\n')
}

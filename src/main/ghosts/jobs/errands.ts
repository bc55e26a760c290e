/*
 * Takes a prompt from a plug-in through the 'errand-request' slot, has an agent answer it, and
 * hands the answer back. A request passes the checks of `run`, then becomes a job whose work is
 * `carryOut`; `tellJob` turns the job into the reply, at once in submit mode and otherwise after
 * the end. Later queries reach the same job by its id. The job object is what the two sides share:
 * `carryOut` writes the session into it, the job list the outcome. `working` remembers the
 * sessions made for errands, so that `stop` can end them with their plug-in.
 */
import { randomUUID } from 'node:crypto'
import { refusal } from '../runtime/slots'
import { answerTask, PluginTaskError, readChoice } from '../tasks'
import type { TaskCause } from '../tasks/causes'
import type { TaskSessions } from '../tasks/sessions'
import type { GhostCalls, GhostSlotRequest, GhostSlots, InstalledGhost } from '../types'
import { createAllowance } from './allowance'
import { createJobList, isJobId, type Job } from './jobList'
import { MAX_PROMPT_CHARS, ORDERS } from './limits'
import { wordsOf } from './words'

export interface ErrandOptions {
  readonly slots: GhostSlots
  readonly calls: Pick<GhostCalls, 'hold'>
  readonly sessions: TaskSessions
  readonly readCause: (request: GhostSlotRequest) => Promise<TaskCause | null>
  /** Whether it may begin something without anybody's asking. */
  readonly mayBegin: (ghost: InstalledGhost, signal?: AbortSignal) => Promise<boolean>
  readonly readAnswer: (sessionId: string, clientId: string) => Promise<string>
  /** A session that nobody has revealed is of no use after its errand. */
  readonly discard: (sessionId: string) => Promise<unknown>
  readonly stopSession: (sessionId: string) => Promise<void>
}

/** By what the engine calls it. Whatever is missing here happened in the turn itself. */
const FAILURES: Readonly<Record<string, string>> = {
  HOST_NOT_READY: 'HOST_NOT_READY',
  AGENT_NOT_AUTHENTICATED: 'HOST_NOT_READY',
  SESSION_NOT_FOUND: 'SESSION_NOT_FOUND',
  WORKDIR_MISSING: 'SESSION_UNAVAILABLE',
  LAZY_CREATE_FAILED: 'SESSION_UNAVAILABLE',
  REHYDRATE_FAILED: 'SESSION_UNAVAILABLE',
}

interface ErrandResult {
  readonly sessionId: string
  readonly text: string
}

/**
 * A prompt of a plug-in, whose answer it gets. What the user has clicked goes into the session where that was; all else has
 * a session of its own, which works beside that of the caller and may do no more.
 */
export function createErrands(options: ErrandOptions) {
  const { slots, calls, sessions, readCause, mayBegin, readAnswer, discard, stopSession } = options
  const jobs = createJobList<ErrandResult>()
  const orders = createAllowance(ORDERS)
  /** Sessions of errands that run, with their plug-ins. */
  const working = new Map<string, string>()

  function tellJob(jobId: string, job: Job<ErrandResult>): unknown {
    // The defaults also stand in for an `errorCode` that is present but undefined, as it is when
    // the error carried no code.
    const { status, sessionId, result, errorCode = 'TURN_FAILED', error = '派活失败' } = job
    if (status === 'running') {
      return { ok: true, jobId, status, ...(sessionId && { sessionId }), elapsedSeconds: jobs.elapsedSeconds(job) }
    }
    return result ? { ok: true, jobId, status, ...result } : refusal(errorCode, error)
  }

  async function carryOut(
    { ghost, message }: GhostSlotRequest,
    prompt: string,
    cause: TaskCause | null,
    job: Job<ErrandResult>,
  ): Promise<ErrandResult> {
    const title = wordsOf(message.title, 120) || wordsOf(prompt, 60)
    const isOwn = !cause?.isClick
    const sessionId = cause?.isClick
      ? cause.sessionId
      : await sessions.create(ghost, { title, cause, choice: readChoice(message), isHidden: true })
    // Set before the turn begins, so that a query can name the session meanwhile. After a click
    // nothing is awaited before this line, so even the first reply to a submit has it; a session
    // of its own appears only in later queries.
    job.sessionId = sessionId
    // The session of a click is the user's: it is neither stopped with the plug-in nor discarded
    // below.
    if (isOwn) working.set(sessionId, ghost.key)
    const clientId = `plugin-task:${randomUUID()}`
    const letGo = cause?.callId ? calls.hold(ghost.key, cause.callId) : undefined
    try {
      const { end } = await sessions.say(ghost, sessionId, { text: prompt, clientId, cause })
      const { kind, message: failure, reason = '' } = await end
      // AGENT_NOT_AUTHENTICATED, for one, reaches the plug-in as HOST_NOT_READY; a reason that the
      // table lacks, or none, as TURN_FAILED.
      if (kind !== 'done') throw new PluginTaskError(FAILURES[reason] ?? 'TURN_FAILED', failure || '派活失败')
      // The answer has to be read here, before the `finally` block gives the session up.
      return { sessionId, text: await readAnswer(sessionId, clientId) }
    } finally {
      letGo?.()
      working.delete(sessionId)
      // A failure of the clean-up must not take the place of the answer, or of the error of the
      // turn.
      if (isOwn) await discard(sessionId).catch(() => undefined) // the app ends
    }
  }

  async function run(request: GhostSlotRequest): Promise<unknown> {
    const { ghost, message, signal } = request
    const prompt = typeof message.prompt === 'string' ? message.prompt.trim() : ''
    if (!prompt || prompt.length > MAX_PROMPT_CHARS) return refusal('INVALID_REQUEST', 'prompt 不合法')
    const cause = await readCause(request)
    // With no call and no click behind it, an errand needs both the manifest's `background` and
    // the consent of `mayBegin`.
    if (!cause && !ghost.manifest.agent?.background) {
      return refusal('PERMISSION_DENIED', 'An errand needs the callId of a tool call or the token of a click.')
    }
    if (!cause && !(await mayBegin(ghost, signal))) {
      return refusal('PERMISSION_DENIED', 'The user has not allowed this plug-in to start tasks.')
    }
    // Taken after the other checks, so that a request they refuse costs nothing. One turned down
    // below, for too many at once, has used up its order.
    if (!orders.take(ghost.key)) return refusal('RATE_LIMITED', 'Too many errands.')
    const started = jobs.start(ghost.key, (job) => carryOut(request, prompt, cause, job))
    if (!started) return refusal('RATE_LIMITED', 'Too many errands at once.')
    const { jobId, job, done } = started
    // `done` never rejects: a failed errand is read from the job, just as a good one is.
    if (message.mode !== 'submit') await done
    return tellJob(jobId, job)
  }

  slots.add('errand-request', (request) => {
    const { ghost, message } = request
    if (!ghost.manifest.agent?.errand) {
      return refusal('PERMISSION_DENIED', 'The manifest of this plug-in does not declare "agent.errand".')
    }
    // A query starts nothing and takes nothing from the allowance.
    if (message.action !== 'query') return answerTask(() => run(request))
    if (!isJobId(message.jobId)) return refusal('INVALID_REQUEST', 'jobId 不合法')
    // The job of another plug-in gets the same reply as an id that never existed.
    const job = jobs.find(ghost.key, message.jobId)
    const isGone = '查无此任务(可能已过期或主机重启过),请重新提交'
    return job ? tellJob(message.jobId, job) : refusal('JOB_NOT_FOUND', isGone)
  })

  return {
    isBusy: jobs.isBusy,
    /** Nobody lists these sessions: their agents end with the plug-in. */
    async stop(ghostKey: string): Promise<void> {
      // `carryOut` may remove entries while this waits; a Map allows that during iteration.
      for (const [sessionId, key] of working) if (key === ghostKey) await stopSession(sessionId)
    },
  }
}

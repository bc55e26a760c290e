import { parseJson, recordOf } from '@marnu/maker-shared/records'
import { errorCode } from '../../../foundation/errorCode'
import { timeLimit } from '../../../foundation/timeLimit'
import type { Logger } from '../../../foundation/types'
import type { GatewayCredentials } from '../../../gateway/types'
import { repeatAfterLoss } from '../../../localDb'
import { CUT_OFF, causeOf, LOST_ANSWERS, NEVER_SENT } from '../../generation/answers'
import { MediaInvocationError } from '../failures'
import type { GuidePoll, PreparedMediaInvocationGuide } from '../guides/types'
import {
  ENDED_AGE_MS,
  MAX_ANSWER_BYTES,
  MAX_STATUS_BYTES,
  MAX_STORED_ANSWER_BYTES,
  POLL_TIMEOUT_MS,
  PREPARED_AGE_MS,
  SUBMIT_TIMEOUT_MS,
} from '../limits'
import { providerErrorMessage, readBoundedResponse } from './answers'
import type { AuthScopes, InvocationPlace } from './authScope'
import { type ConnectionOptions, requestUrl, resolveConnection } from './connection'
import { formBodyOf } from './formBody'
import {
  getMediaInvocation,
  type MediaInvocationRecord,
  pruneMediaInvocations,
  type Transition,
  transitionMediaInvocation,
} from './invocationStore'
import { prepareRequestBody } from './requestBody'
import {
  type AnswerSource,
  type CompletedCall,
  completedInvocationResult,
  createResults,
  type FailedCall,
  failedCall,
  persistedResponse,
  type ResultOptions,
  valuesAt,
} from './results'

export interface RunningCall {
  readonly ok: true
  readonly status: 'pending'
  readonly invocation_id: string
}
export type CallOutcome = RunningCall | CompletedCall | FailedCall

export interface InvocationRunOptions extends ResultOptions, ConnectionOptions {
  readonly files: ResultOptions['files'] & Parameters<typeof prepareRequestBody>[2]
  readonly scopes: AuthScopes
  /** In the name of the account. */
  readonly askGateway: typeof globalThis.fetch
  readonly signal: AbortSignal
  readonly log: Logger
  /** Throws MODEL_NOT_AVAILABLE for what the user has switched off. */
  readonly assertStillOffered: (guide: PreparedMediaInvocationGuide) => void
}

const outcomeUnknown = (told?: string) =>
  new MediaInvocationError('OUTCOME_UNKNOWN', told ? `${CUT_OFF} (${told})` : CUT_OFF)

/** Sends what was prepared, once, and follows it until its media are saved. */
export function createInvocationRuns(options: InvocationRunOptions) {
  const { scopes, askGateway, signal, log, files, assertStillOffered } = options
  const results = createResults(options)
  /** What is being sent. */
  const sending = new Map<string, Promise<CallOutcome>>()

  async function requireInvocation(id: string, place: InvocationPlace): Promise<MediaInvocationRecord> {
    const { db, scope } = place
    const now = Date.now()
    const cutOffs = { preparedBefore: now - PREPARED_AGE_MS, terminalBefore: now - ENDED_AGE_MS }
    await scopes.inScope(place, pruneMediaInvocations(db, scope.owner, cutOffs))
    const found = await scopes.inScope(place, getMediaInvocation(db, { id, owner: scope.owner }))
    if (found) return found
    throw new MediaInvocationError('INVOCATION_NOT_FOUND', '调用已过期或不存在，请重新 prepare')
  }

  const move = ({ db }: InvocationPlace, invocation: MediaInvocationRecord, change: Omit<Transition, 'from'>) =>
    repeatAfterLoss(() => transitionMediaInvocation(db, invocation, { from: 'pending', ...change }))

  async function end(
    place: InvocationPlace,
    invocation: MediaInvocationRecord,
    to: 'failed' | 'unknown',
    error: MediaInvocationError,
  ): Promise<FailedCall> {
    const { code, message } = error
    log.warn('a media invocation has ended without a result', { id: invocation.id, code, reason: message })
    await move(place, invocation, { to, responseJson: JSON.stringify({ errorCode: code, message }) })
    return failedCall(error, invocation.id)
  }

  const ask = ({ baseUrl }: GatewayCredentials, path: string, init: RequestInit, limitMs: number) =>
    askGateway(requestUrl(baseUrl, path), { ...init, signal: AbortSignal.any([signal, timeLimit(limitMs)]) })

  async function refusalOf(response: Response): Promise<MediaInvocationError> {
    const { status } = response
    const body = await readBoundedResponse(response, MAX_STATUS_BYTES).catch(() => Buffer.alloc(0))
    return new MediaInvocationError('UPSTREAM_REFUSED', `${providerErrorMessage(body)} (HTTP ${status})`)
  }

  /** The answer to the request, or how the invocation has ended. */
  async function submit(
    place: InvocationPlace,
    invocation: MediaInvocationRecord,
    connection: GatewayCredentials,
    body: Readonly<Record<string, unknown>>,
  ): Promise<Buffer | FailedCall> {
    const { request } = invocation.guide
    const init: RequestInit = request.multipart
      ? { method: 'POST', headers: request.headers ?? {}, body: formBodyOf(body, request.multipart) }
      : {
          method: 'POST',
          headers: { ...request.headers, 'content-type': 'application/json' },
          body: JSON.stringify(body),
        }
    try {
      const response = await ask(connection, request.path, init, SUBMIT_TIMEOUT_MS)
      if (response.ok) return await readBoundedResponse(response, MAX_ANSWER_BYTES)
      const refusal = await refusalOf(response)
      if (!LOST_ANSWERS.includes(response.status)) return await end(place, invocation, 'failed', refusal)
      return await end(place, invocation, 'unknown', outcomeUnknown(refusal.message))
    } catch (error) {
      if (error instanceof MediaInvocationError) return end(place, invocation, 'failed', error)
      // The next run of the app, or the next sign-in, finds it as it is.
      if (signal.aborted) throw error
      const isUnsent = NEVER_SENT.includes(errorCode(causeOf(error)) ?? '')
      if (!isUnsent) return end(place, invocation, 'unknown', outcomeUnknown())
      const message = `Marnu AI 连接失败: ${errorCode(causeOf(error))}`
      return end(place, invocation, 'failed', new MediaInvocationError('NOT_SENT', message))
    }
  }

  async function take(
    place: InvocationPlace,
    invocation: MediaInvocationRecord,
    source: AnswerSource,
    answer: Buffer,
  ): Promise<CallOutcome> {
    const { id, guide } = invocation
    const text = answer.toString('utf8')
    const body = parseJson(text)
    if (guide.response.mode === 'sync') {
      if (answer.length <= MAX_STORED_ANSWER_BYTES && body !== undefined) {
        await move(place, invocation, { to: 'pending', responseJson: text })
      }
      scopes.assertAuthScope(place.scope, invocation.owner)
      return results.materialize(invocation, body, place, source)
    }
    const [found] = valuesAt(body, guide.response.taskIdPath)
    const taskId = typeof found === 'number' ? String(found) : found
    // It becomes a part of a path.
    if (typeof taskId !== 'string' || !/^(?!\.+$)[^\s/\\]{1,512}$/.test(taskId)) {
      return end(place, invocation, 'unknown', outcomeUnknown())
    }
    await move(place, invocation, { to: 'pending', taskId })
    return { ok: true, status: 'pending', invocation_id: id }
  }

  async function execute(id: string, body: unknown): Promise<CallOutcome> {
    const place = scopes.open()
    const invocation = await requireInvocation(id, place)
    if (invocation.state !== 'prepared') return follow(place, invocation)
    const { guide } = invocation
    const connection = await scopes.inScope(place, resolveConnection(options, guide.connection.providerId, signal))
    const prepared = await scopes.inScope(place, prepareRequestBody(body, guide, files))
    assertStillOffered(guide)
    // Whoever moves it sends it, and nobody else.
    const isOurs = await transitionMediaInvocation(place.db, invocation, { from: 'prepared', to: 'pending' })
    if (!isOurs) return follow(place, await requireInvocation(id, place))
    scopes.assertAuthScope(place.scope, invocation.owner)
    const outcome = await submit(place, invocation, connection, prepared)
    if (!Buffer.isBuffer(outcome)) return outcome
    return take(place, invocation, { baseUrl: connection.baseUrl, signal }, outcome)
  }

  async function follow(place: InvocationPlace, invocation: MediaInvocationRecord): Promise<CallOutcome> {
    const { id, state, taskId, guide } = invocation
    if (state === 'complete') return completedInvocationResult(invocation)
    if (state === 'prepared') {
      return failedCall(new MediaInvocationError('NOT_SENT', 'It was never sent, and nothing was charged.'), id)
    }
    if (state !== 'pending') return failedCall(storedFailure(invocation), id)
    const stored = persistedResponse(invocation)
    // The app ended, or lost the connection, while it was being sent: nobody knows what came of it.
    if (stored === undefined && !taskId) return end(place, invocation, 'unknown', outcomeUnknown())
    const connection = await scopes.inScope(place, resolveConnection(options, guide.connection.providerId, signal))
    const source = { baseUrl: connection.baseUrl, signal }
    if (guide.response.mode === 'sync') return results.materialize(invocation, stored, place, source)
    if (stored !== undefined) {
      const outcome = await results.materialize(invocation, stored, place, source)
      // The address of a file holds for a while; the task itself names a new one.
      if (outcome.ok || outcome.errorCode !== 'MEDIA_GONE') return outcome
    }
    return poll(place, invocation, connection, guide.response.poll)
  }

  async function poll(
    place: InvocationPlace,
    invocation: MediaInvocationRecord,
    connection: GatewayCredentials,
    { path, headers, statusPath, succeeded, failed }: GuidePoll,
  ): Promise<CallOutcome> {
    const { id, taskId = '' } = invocation
    const address = path.replaceAll('{taskId}', encodeURIComponent(taskId))
    const response = await ask(connection, address, { ...(headers && { headers }) }, POLL_TIMEOUT_MS)
    const { status: code, ok } = response
    if (!ok) {
      const refusal = await refusalOf(response)
      scopes.assertAuthScope(place.scope, invocation.owner)
      // What the service doesn't find is over. All else says nothing of the task.
      if (code === 404 || code === 410) return end(place, invocation, 'failed', refusal)
      const { message } = refusal
      if (code === 401) return failedCall(new MediaInvocationError('CONNECTION_REFUSED', message), id)
      return { ...failedCall(refusal, id), retryable: true }
    }
    const answer = await scopes.inScope(place, readBoundedResponse(response, MAX_STATUS_BYTES))
    const text = answer.toString('utf8')
    const body = parseJson(text)
    const [state] = valuesAt(body, statusPath)
    if (failed.includes(String(state))) {
      const refusal = new MediaInvocationError('UPSTREAM_FAILED', providerErrorMessage(answer))
      return end(place, invocation, 'failed', refusal)
    }
    if (!succeeded.includes(String(state))) return { ok: true, status: 'pending', invocation_id: id }
    await move(place, invocation, { to: 'pending', responseJson: text })
    scopes.assertAuthScope(place.scope, invocation.owner)
    const source = { baseUrl: connection.baseUrl, signal }
    return results.materialize(invocation, body, place, source)
  }

  return {
    /** Two that come together are one. */
    execute(id: string, body: unknown): Promise<CallOutcome> {
      const known = sending.get(id)
      if (known) return known
      const outcome = execute(id, body).finally(() => sending.delete(id))
      sending.set(id, outcome)
      return outcome
    },
    async status(id: string): Promise<CallOutcome> {
      if (sending.has(id)) return { ok: true, status: 'pending', invocation_id: id }
      const place = scopes.open()
      return follow(place, await requireInvocation(id, place))
    },
  }
}

function storedFailure(invocation: MediaInvocationRecord): MediaInvocationError {
  const { errorCode: code, message } = recordOf(persistedResponse(invocation))
  if (typeof code !== 'string' || typeof message !== 'string') return outcomeUnknown()
  return new MediaInvocationError(code, message)
}

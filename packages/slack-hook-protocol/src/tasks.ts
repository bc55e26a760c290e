/*
 * Describes tasks, turns and queries as they go over the wire, and checks unknown payloads against
 * those shapes. The validators return null for a payload that passes, else the first failure as
 * text that begins with the path of the field. Simple fields go through `checkFields`; rules that
 * tie fields together, such as a session or else a workspace, follow once the fields themselves
 * are known to be right. Dispatches and 'session-new' queries share the checks for options and
 * source. No state is kept between calls.
 */
import {
  checkFields,
  firstOf,
  flag,
  isObject,
  listOf,
  maybe,
  maybeObject,
  maybeTextOrNull,
  nonEmpty,
  oneOf,
  textOrNull,
} from './rules'
import {
  MAX_ATTACHMENTS,
  PREFS_PATCH_FIELDS,
  QUERY_KINDS,
  TASK_ACK_RESULTS,
  TASK_REJECT_REASONS,
  TURN_STATUSES,
} from './values'

// Tasks, their ends, and what the relay asks about this desktop.

/** What a turn begins with, as the user has chosen it in the chat. */
export type DispatchOptions = Readonly<Partial<Record<(typeof PREFS_PATCH_FIELDS)[number], string | null>>>

/**
 * `name` may be null but not missing: the check refuses an attachment without the key.
 */
export interface TaskAttachment {
  readonly name: string | null
  readonly mimeType: string
  readonly dataBase64: string
}

/** The chat message that a task comes from. */
export interface TaskSource {
  readonly triggerMessageId?: string | null
  /** The user's own words; the prompt can hold more. */
  readonly userText?: string | null
  readonly threadContext?: readonly {
    readonly messageId?: string | null
    readonly replyToMessageId?: string | null
    readonly author: string
    readonly text: string
    readonly isBot?: boolean
  }[]
  readonly sender?: { readonly id?: string; readonly name?: string }
  readonly chat?: { readonly id?: string; readonly name?: string }
  readonly url?: string | null
}

/**
 * Either `sessionId` is a non-empty string, or it is null and `workspace` is filled. With a
 * session, `workspace` may be null.
 */
export interface TaskDispatch {
  readonly requestId: string
  readonly externalKey: string
  readonly workspace: string | null
  readonly sessionId: string | null
  readonly prompt: string
  readonly options?: DispatchOptions
  readonly attachments?: readonly TaskAttachment[]
  readonly source?: TaskSource
}

/**
 * `result` decides the rest. 'rejected' needs a known reason and a null session; 'accepted' and
 * 'queued' need a session and a null reason. `queuePosition` is a number for 'queued' alone and
 * null otherwise.
 */
export interface TaskAck {
  readonly requestId: string
  readonly result: (typeof TASK_ACK_RESULTS)[number]
  readonly reason: (typeof TASK_REJECT_REASONS)[number] | null
  readonly sessionId: string | null
  readonly queuePosition: number | null
}

export interface TurnEnd {
  readonly requestId: string
  readonly externalKey: string
  readonly sessionId: string
  readonly status: (typeof TURN_STATUSES)[number]
  /**
   * May be empty, unlike the ids, for which the check demands at least one character.
   */
  readonly finalText: string
  readonly errorMessage: string | null
  readonly usage: { readonly durationMs: number | null }
}

export interface TurnDelivery {
  readonly requestId: string
  readonly state: string
  readonly attempt?: number
  readonly retryAt?: number | string | null
  readonly error?: { readonly code?: string } | null
}

export interface InteractionDecisionMessage {
  readonly requestId: string
  readonly interactionId: string
  readonly buttonId: string
}

interface SessionNew {
  readonly previousExternalKey: string
  readonly externalKey: string
  readonly workspace: string
  readonly options?: DispatchOptions
  readonly source?: TaskSource
}

/**
 * Only 'session-new' carries more than its kind, so comparing `kind` gives access to `sessionNew`.
 */
export type QueryRequest =
  | { readonly queryId: string; readonly kind: 'workspaces' | 'models' | 'sessions' }
  | { readonly queryId: string; readonly kind: 'session-new'; readonly sessionNew: SessionNew }

export interface RecentSession {
  readonly id: string
  readonly title: string
  readonly workspace: string
  readonly lastActiveAt: number
}

export interface AgentModels {
  readonly agentKind: string
  readonly models: readonly { readonly id: string; readonly name: string }[]
}

/**
 * With `ok` true, the field that belongs to `kind` must be there: `workspaces`, `agents`,
 * `sessions` or, for 'session-new', `sessionId`. With `ok` false, a non-empty `error` is required
 * instead.
 */
export interface QueryResponse {
  readonly queryId: string
  readonly kind: QueryRequest['kind']
  readonly ok: boolean
  readonly error: string | null
  readonly workspaces?: readonly string[]
  readonly agents?: readonly AgentModels[]
  readonly sessions?: readonly RecentSession[]
  readonly sessionId?: string
}

export function validateDispatch(payload: unknown): string | null {
  const path = 'task.dispatch'
  if (!isObject(payload)) return `${path} must be an object`
  const { workspace, sessionId } = payload
  // The types of `workspace` and `sessionId` are tested before the rules that combine them. `{
  // workspace: '', sessionId: null }` passes both type tests and then fails because the workspace
  // is required; with the session 's' the same empty workspace is accepted.
  return firstOf([
    () => checkFields(payload, path, { requestId: nonEmpty, externalKey: nonEmpty, workspace: textOrNull }),
    () => textOrNull(sessionId, `${path}.sessionId`),
    () => (sessionId === null && !workspace ? `${path}.workspace is required when sessionId is null` : null),
    () => (sessionId === '' ? `${path}.sessionId must be a non-empty string when present` : null),
    () => nonEmpty(payload.prompt, `${path}.prompt`),
    () => validateDispatchOptions(payload.options),
    () => validateAttachments(payload.attachments, path),
    () => validateSource(payload.source, `${path}.source`),
  ])
}

/**
 * Missing options pass, null does not. Within them, each of the `PREFS_PATCH_FIELDS` may be
 * missing, null or a string, so `{ model: 3 }` fails at `model`.
 */
export function validateDispatchOptions(options: unknown): string | null {
  const path = 'task.dispatch.options'
  if (options === undefined) return null
  const failure = maybeObject(options, path)
  return (
    failure ??
    checkFields(options, path, Object.fromEntries(PREFS_PATCH_FIELDS.map((name) => [name, maybe(textOrNull)])))
  )
}

export function validateAttachments(attachments: unknown, prefix: string): string | null {
  const path = `${prefix}.attachments`
  if (attachments === undefined) return null
  if (!Array.isArray(attachments)) return `${path} must be an array when present`
  // Comes before the elements are looked at, so an overlong list is refused without checking its
  // contents. Ten attachments pass and eleven fail.
  if (attachments.length > MAX_ATTACHMENTS) return `${path} must have at most ${MAX_ATTACHMENTS} items`
  return listOf({ name: textOrNull, mimeType: nonEmpty, dataBase64: nonEmpty })(attachments, path)
}

/**
 * Shared by dispatches and new sessions, which is why the path comes from the caller. A missing
 * source passes; null is refused.
 */
function validateSource(source: unknown, path: string): string | null {
  if (source === undefined) return null
  // Serves for `sender` and `chat`: the whole object may be missing, and so may its `id` and
  // `name`.
  const named = (value: unknown, at: string) =>
    value === undefined ? null : checkFields(value, at, { id: maybe(textOrNull), name: maybe(textOrNull) })
  return (
    maybeObject(source, path) ??
    checkFields(source, path, {
      triggerMessageId: maybeTextOrNull,
      userText: maybeTextOrNull,
      url: maybeTextOrNull,
      sender: named,
      chat: named,
      threadContext(value, at) {
        if (value === undefined) return null
        if (!Array.isArray(value)) return `${at} must be an array when present`
        // Author and text must be strings but may be empty. `isBot` may be left out, though null
        // is refused.
        return listOf({ author: textOrEmpty, text: textOrEmpty, isBot: maybe(flag) })(value, at)
      },
    })
  )
}

/**
 * For texts where empty is a proper value. It can stand below `validateSource` because that
 * function reads it only when called, after the module has been evaluated.
 */
const textOrEmpty = (value: unknown, path: string) => (typeof value === 'string' ? null : `${path} must be a string`)

export function validateAck(payload: unknown): string | null {
  const path = 'task.ack'
  const failure = checkFields(payload, path, { requestId: nonEmpty, result: oneOf(TASK_ACK_RESULTS) })
  // Once `failure` is null the payload is an object; the second test is there to narrow its type
  // for the lines below.
  if (failure !== null || !isObject(payload)) return failure
  const { result, reason, sessionId, queuePosition } = payload
  if (result === 'rejected') {
    // Compares one by one because `reason` is still unknown, which `includes` on the typed list
    // would not take.
    if (!TASK_REJECT_REASONS.some((known) => known === reason)) {
      return `${path}.reason must be one of: ${TASK_REJECT_REASONS.join(', ')} when rejected`
    }
    if (sessionId !== null) return `${path}.sessionId must be null when rejected`
  } else {
    if (reason !== null) return `${path}.reason must be null unless rejected`
    if (typeof sessionId !== 'string' || !sessionId) {
      return `${path}.sessionId must be a non-empty string when accepted/queued`
    }
  }
  // Handles 'accepted' and 'rejected' together, so from here on only 'queued' is left.
  if (result !== 'queued') return queuePosition === null ? null : `${path}.queuePosition must be null unless queued`
  // 0 is a valid place, while 1.5, -1 and null are refused. `Number()` changes nothing for an
  // integer; it gives the comparison a number type.
  const isPlace = Number.isInteger(queuePosition) && Number(queuePosition) >= 0
  return isPlace ? null : `${path}.queuePosition must be a non-negative integer when queued`
}

export const validateTurnEnd = (payload: unknown): string | null =>
  checkFields(payload, 'turn.end', {
    ...{ requestId: nonEmpty, externalKey: nonEmpty, sessionId: nonEmpty, status: oneOf(TURN_STATUSES) },
    ...{ finalText: textOrEmpty, errorMessage: textOrNull },
    usage: (usage, path) => (isObject(usage) ? null : `${path} must be an object`),
  })

export function validateTurnReopen(payload: unknown): string | null {
  const path = 'turn.reopen'
  if (!isObject(payload)) return `${path} must be an object`
  // The ids are compared only after both are known to be non-empty strings. A payload with 'r' in
  // both is refused, since a reopened turn needs a request id of its own.
  return firstOf([
    () => checkFields(payload, path, { requestId: nonEmpty, reopenOf: nonEmpty }),
    () => (payload.requestId === payload.reopenOf ? `${path}.requestId must differ from reopenOf` : null),
    () => checkFields(payload, path, { externalKey: nonEmpty, sessionId: textOrNull, reason: nonEmpty }),
  ])
}

export const validateInteractionDecision = (payload: unknown): string | null =>
  checkFields(payload, 'interaction.decision', { requestId: nonEmpty, interactionId: nonEmpty, buttonId: nonEmpty })

export function validateQueryRequest(payload: unknown): string | null {
  const path = 'query.request'
  const failure = checkFields(payload, path, { queryId: nonEmpty, kind: oneOf(QUERY_KINDS) })
  // Ends here for a failure and also for the other kinds, for which `failure` is null and nothing
  // more has to be checked.
  if (failure !== null || !isObject(payload) || payload.kind !== 'session-new') return failure
  const { sessionNew } = payload
  const at = `${path}.sessionNew`
  if (!isObject(sessionNew)) return `${at} must be an object when kind is session-new`
  const { previousExternalKey, externalKey } = sessionNew
  // The new key has to differ from the one it replaces: 'k' for both is refused, even if workspace
  // and options are right.
  return firstOf([
    () => checkFields(sessionNew, at, { previousExternalKey: nonEmpty, externalKey: nonEmpty }),
    () => (externalKey === previousExternalKey ? `${at}.externalKey must differ from previousExternalKey` : null),
    () => nonEmpty(sessionNew.workspace, `${at}.workspace`),
    () => validateDispatchOptions(sessionNew.options),
    () => validateSource(sessionNew.source, `${at}.source`),
  ])
}

export function validateQueryResponse(payload: unknown): string | null {
  const path = 'query.response'
  const failure = checkFields(payload, path, {
    ...{ queryId: nonEmpty, kind: oneOf(QUERY_KINDS), ok: flag, error: textOrNull },
  })
  if (failure !== null || !isObject(payload)) return failure
  const { kind, ok, error, workspaces, agents, sessions, sessionId } = payload
  // A failed answer is judged by its error alone, and its lists are not looked at. As `error` is
  // already known to be a string or null, this test leaves out just null and the empty string.
  if (!ok) return error ? null : `${path}.error must be a non-empty string when ok is false`
  // An empty array passes, because `every` is true when there is nothing to test. Having no
  // workspaces or sessions is thus a valid answer.
  const isListOf = (value: unknown, isRight: (item: unknown) => boolean) => Array.isArray(value) && value.every(isRight)
  switch (kind) {
    case 'workspaces':
      return isListOf(workspaces, (name) => typeof name === 'string' && name !== '')
        ? null
        : `${path}.workspaces must be an array of non-empty strings when kind is workspaces`
    case 'models':
      return isListOf(agents, isObject) ? null : `${path}.agents must be an array of objects when kind is models`
    case 'sessions':
      return isListOf(sessions, isObject) ? null : `${path}.sessions must be an array of objects when kind is sessions`
    // Reached for 'session-new' only, since `kind` has passed `oneOf(QUERY_KINDS)` and the other
    // three have their cases. A kind added to that list would land here until it gets its own
    // case.
    default:
      return typeof sessionId === 'string' && sessionId
        ? null
        : `${path}.sessionId must be a non-empty string when kind is session-new`
  }
}

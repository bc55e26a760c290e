/*
 * Gives the shapes of the messages between desktop and relay and turns a received text into a
 * typed message or a description of what is wrong with it. Two maps from wire type to payload are
 * the source for the rest: the message unions are derived from them, and the two check tables are
 * keyed by them. Both readers go through one function, which parses the text, finds the check by
 * the type, runs it on the payload and only then casts. Malformed JSON and refused payloads come
 * back as values with a null type, so a caller tells them apart by `type` instead of catching.
 */
import {
  type BehaviorPatch,
  type BindProgress,
  type BindState,
  type PrefsPatch,
  type ProviderBinding,
  validateBindProgress,
  validateBindRevoke,
  validateBindStart,
  validateBindState,
  validatePrefsSet,
  validatePrefsState,
  validateProviderBehaviorSet,
  validateProviderBindCancel,
  validateProviderBindRevoke,
  validateProviderBindStart,
  validateProviderBindState,
  validateProviderPrefsSet,
  validateToolRequest,
  validateToolResponse,
  type WorkspacePrefs,
} from './bindings'
import { checkFields, flag, isObject, maybe, nonEmpty, oneOf, type Rule, textOrNull } from './rules'
import {
  type InteractionDecisionMessage,
  type QueryRequest,
  type QueryResponse,
  type TaskAck,
  type TaskDispatch,
  type TurnDelivery,
  type TurnEnd,
  validateAck,
  validateDispatch,
  validateInteractionDecision,
  validateQueryRequest,
  validateQueryResponse,
  validateTurnEnd,
  validateTurnReopen,
} from './tasks'
import type { LinkedProvider } from './values'

/** A message in a chat that the desktop writes through the relay. */
export interface MessageOp {
  readonly opId: string
  /** The task that it belongs to. */
  readonly requestId: string
  readonly op: 'send' | 'edit' | 'delete'
  /** Of the message that is changed. */
  readonly messageId: string | null
  readonly text: string
  /** A pressed one comes back with the `opId` with which the card was sent. */
  readonly buttons: readonly { readonly id: string; readonly label: string }[]
}

/**
 * Only `opId` is required. The other fields may be absent or null, and the check in `RELAY_CHECKS`
 * accepts both because it wraps the nullable rules in `maybe`.
 */
export interface MessageOpResult {
  readonly opId: string
  readonly messageId?: string | null
  readonly errorCode?: string | null
  readonly error?: string | null
  readonly channelErrorCode?: number | null
  readonly retryAfterMs?: number | null
}

interface ToolResponse {
  readonly replyTo: string
  readonly ok: boolean
  readonly result?: unknown
  readonly error?: { readonly code: string; readonly message: string } | null
}

/**
 * The id that `read` copies into `named.requestId` when such a payload fails its check, so that a
 * refusal can still be matched to its request.
 */
interface Asked {
  readonly requestId: string
}

/** By their types on the wire. */
export interface FromDesktop {
  readonly hello: {
    readonly protocol: number
    readonly deviceId: string
    readonly deviceName: string
    readonly workspaces: readonly string[]
  }
  readonly 'task.ack': TaskAck
  readonly 'turn.end': TurnEnd
  readonly 'turn.reopen': { readonly requestId: string; readonly reopenOf: string }
  readonly 'query.response': QueryResponse
  readonly 'tool.request': Asked & {
    readonly tool: string
    readonly args?: Readonly<Record<string, unknown>>
    readonly teamId?: string | null
  }
  readonly 'bind.start': { readonly purpose?: 'communications'; readonly teamId?: string | null }
  readonly 'bind.revoke': { readonly teamId?: string | null; readonly pendingOnly?: boolean }
  readonly 'prefs.set': Asked & PrefsPatch & { readonly workspace: string; readonly teamId?: string | null }
  readonly 'provider.bind.start': Asked & { readonly provider: LinkedProvider }
  readonly 'provider.bind.cancel': Asked & { readonly provider: LinkedProvider; readonly attemptId: string }
  readonly 'provider.bind.revoke': Asked & { readonly provider: LinkedProvider; readonly bindingId: string }
  readonly 'provider.prefs.set': Asked &
    PrefsPatch & {
      readonly provider: LinkedProvider
      readonly bindingId: string | null
      readonly scopeId: string | null
      readonly workspace: string
    }
  readonly 'provider.behavior.set': Asked &
    BehaviorPatch & { readonly provider: 'telegram'; readonly bindingId: string }
  readonly 'provider.behavior.get': Asked & { readonly provider: 'telegram'; readonly bindingId: string }
  readonly 'lifecycle.set': { readonly enabled: boolean }
  readonly 'msg.op': MessageOp
}

export interface FromRelay {
  readonly welcome: { readonly features: readonly string[] }
  readonly 'task.dispatch': TaskDispatch
  readonly 'task.cancel': Asked
  readonly 'turn.delivery': TurnDelivery
  readonly 'interaction.decision': InteractionDecisionMessage
  readonly 'query.request': QueryRequest
  readonly 'tool.response': ToolResponse
  readonly 'bind.state': BindState
  readonly 'bind.progress': BindProgress
  readonly 'prefs.state': {
    readonly replyTo: string | null
    readonly bound: boolean
    readonly prefs: readonly WorkspacePrefs[]
  }
  readonly 'provider.bind.state': ProviderBinding
  readonly 'provider.prefs.state': {
    readonly replyTo: string | null
    readonly provider: LinkedProvider
    readonly bindingId: string
    readonly prefs: readonly WorkspacePrefs[]
  }
  readonly 'provider.behavior.state': Required<BehaviorPatch> & { readonly replyTo: string; readonly bindingId: string }
  readonly 'msg.op.result': MessageOpResult
}

/**
 * Makes one object type for each key and then indexes by all the keys, which gives their union.
 * The key 'task.cancel', for example, becomes `{ type: 'task.cancel', payload: Asked }`, so
 * comparing `type` narrows `payload` along with it.
 */
type MessageOf<Payloads> = {
  [Type in keyof Payloads]: { readonly type: Type; readonly payload: Payloads[Type] }
}[keyof Payloads]

export type DesktopMessage = MessageOf<FromDesktop>
export type RelayMessage = MessageOf<FromRelay>
export type HookRelayMessage = DesktopMessage | RelayMessage

/**
 * Null means that the payload is accepted; a string is the failure that `read` passes on.
 */
type Check = (payload: unknown) => string | null

/**
 * Binds a path and field rules now and runs them when a payload comes. With `{ enabled: flag }`
 * under 'lifecycle.set', the payload `{ enabled: 1 }` gives 'lifecycle.set.enabled must be a
 * boolean'.
 */
const simple =
  (path: string, fields: Readonly<Record<string, Rule>>): Check =>
  (payload) =>
    checkFields(payload, path, fields)

/**
 * Looks at the container only, not at the elements; an empty array passes.
 */
const list: Rule = (value, path) => (Array.isArray(value) ? null : `${path} must be an array`)
/**
 * Refuses undefined, so a field that may be left out needs `maybe` around this rule.
 */
const numberOrNull: Rule = (value, path) =>
  value === null || typeof value === 'number' ? null : `${path} must be a number or null`

/**
 * The key type makes the compiler demand an entry for each type in `FromDesktop`, so a new message
 * has to be added in both places. The path given to `simple` repeats the key because it begins the
 * failure text.
 */
const DESKTOP_CHECKS: Readonly<Record<keyof FromDesktop, Check>> = {
  hello: simple('hello', { deviceId: nonEmpty, workspaces: list }),
  'task.ack': validateAck,
  'turn.end': validateTurnEnd,
  'turn.reopen': validateTurnReopen,
  'query.response': validateQueryResponse,
  'tool.request': validateToolRequest,
  'bind.start': validateBindStart,
  'bind.revoke': validateBindRevoke,
  'prefs.set': validatePrefsSet,
  'provider.bind.start': validateProviderBindStart,
  'provider.bind.cancel': validateProviderBindCancel,
  'provider.bind.revoke': validateProviderBindRevoke,
  'provider.prefs.set': validateProviderPrefsSet,
  'provider.behavior.set': validateProviderBehaviorSet,
  'provider.behavior.get': simple('provider.behavior.get', { requestId: nonEmpty, bindingId: nonEmpty }),
  'lifecycle.set': simple('lifecycle.set', { enabled: flag }),
  'msg.op': simple('msg.op', { opId: nonEmpty, requestId: nonEmpty, op: oneOf(['send', 'edit', 'delete']) }),
}

/**
 * Same pairing with `FromRelay`. The order of the fields within an entry decides which failure is
 * reported when several are wrong: 'turn.delivery' with an empty `requestId` and an empty `state`
 * names `requestId`.
 */
const RELAY_CHECKS: Readonly<Record<keyof FromRelay, Check>> = {
  welcome: simple('welcome', { features: list }),
  'task.dispatch': validateDispatch,
  'task.cancel': simple('task.cancel', { requestId: nonEmpty }),
  'turn.delivery': simple('turn.delivery', { requestId: nonEmpty, state: nonEmpty }),
  'interaction.decision': validateInteractionDecision,
  'query.request': validateQueryRequest,
  'tool.response': validateToolResponse,
  'bind.state': validateBindState,
  'bind.progress': validateBindProgress,
  'prefs.state': validatePrefsState,
  'provider.bind.state': validateProviderBindState,
  'provider.prefs.state': simple('provider.prefs.state', { replyTo: textOrNull, bindingId: nonEmpty, prefs: list }),
  'provider.behavior.state': simple('provider.behavior.state', { replyTo: nonEmpty, bindingId: nonEmpty }),
  'msg.op.result': simple('msg.op.result', {
    ...{ opId: nonEmpty, messageId: maybe(textOrNull), errorCode: maybe(textOrNull), error: maybe(textOrNull) },
    ...{ channelErrorCode: maybe(numberOrNull), retryAfterMs: maybe(numberOrNull) },
  }),
}

/** A frame that breaks the rules. What can be read of it says whom to answer. */
export interface BrokenMessage {
  /**
   * Null where a readable message has its type string, so a test of `type` separates the two.
   */
  readonly type: null
  readonly failure: string
  /**
   * `type` is empty when none could be read and is cut to 64 characters when it is unknown.
   * `requestId` is filled only when the type was known and the payload failed.
   */
  readonly named: { readonly type: string; readonly requestId: string | null }
}

function read<Message>(text: string, checks: Readonly<Record<string, Check>>): Message | BrokenMessage {
  // An id that is empty or no string becomes null, so whoever answers need not test it again.
  const broken = (failure: string, type = '', requestId: unknown = null): BrokenMessage => ({
    type: null,
    failure,
    named: { type, requestId: typeof requestId === 'string' && requestId ? requestId : null },
  })
  let frame: unknown
  try {
    frame = JSON.parse(text)
  } catch {
    return broken('no JSON')
  }
  // Texts such as `null`, `3` or `[]` are valid JSON but no message. The object test has to come
  // first, since reading `type` of null would throw.
  if (!isObject(frame) || typeof frame.type !== 'string') return broken('no message')
  const { type, payload } = frame
  // The type comes from the other side and may equal a name inherited from `Object.prototype`.
  // Without the own-key test, 'toString' would find a function here and be run as a check.
  const check = Object.hasOwn(checks, type) ? checks[type] : undefined
  // An unknown type can be of any length, so only its beginning is carried into the answer.
  if (!check) return broken('unknown type', type.slice(0, 64))
  const failure = check(payload)
  // The payload may have failed for not being an object at all, hence the test before its id is
  // read.
  if (failure !== null) return broken(failure, type, isObject(payload) ? payload.requestId : null)
  // The cast rests on the check that has just passed. Other keys of the frame are dropped, while
  // the payload is handed on as parsed, with any extra fields its check let through.
  return { type, payload } as Message
}

/** What the relay says, as the desktop reads it. */
export const readRelayMessage = (text: string): RelayMessage | BrokenMessage => read<RelayMessage>(text, RELAY_CHECKS)

/** What a desktop says, as the relay reads it. */
export const readDesktopMessage = (text: string): DesktopMessage | BrokenMessage =>
  read<DesktopMessage>(text, DESKTOP_CHECKS)

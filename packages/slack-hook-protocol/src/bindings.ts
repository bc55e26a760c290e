/*
 * Describes the messages about bindings, preferences and tools, and checks them at runtime. Each
 * validator takes an unknown payload and returns null when it fits, or a text that names the
 * offending field by its path. Most of the work is done by field rules from the rules module,
 * which are put together in tables; checks that span several fields follow once the shapes are
 * known to be right. The interfaces are written separately from the validators, so a changed field
 * has to be changed in both.
 */
import {
  checkFields,
  firstOf,
  flag,
  isObject,
  listOf,
  maybe,
  maybeFlag,
  maybeObject,
  maybeTextOrNull,
  nonEmpty,
  nonEmptyOrNull,
  oneOf,
  textOrNull,
} from './rules'
import {
  LINKED_PROVIDERS,
  type LinkedProvider,
  PREFS_PATCH_FIELDS,
  TELEGRAM_EMOJI_REACTIONS,
  TELEGRAM_GROUP_ACTIVATION_ALWAYS,
  TELEGRAM_REPLY_QUOTE_DM,
  TELEGRAM_REPLY_QUOTE_GROUP,
} from './values'

// Who is bound to this desktop, and what the relay keeps for them.

export interface SlackBinding {
  readonly teamId: string
  readonly teamName: string | null
  readonly slackUserId: string
  readonly slackUserName: string | null
  /** Still listed, but another desktop is the one that the workspace's messages reach. */
  readonly displaced?: boolean
}

export interface BindState {
  readonly bindings: readonly SlackBinding[]
  /**
   * The same shape as a binding plus a switch of its own. The whole list may be missing.
   */
  readonly communications?: readonly (SlackBinding & { readonly enabled: boolean })[]
}

export interface BindProgress {
  readonly teamId: string | null
  readonly state: 'pending' | 'failed' | 'confirmed'
  readonly message: string | null
  /** Pages of Slack on which the user agrees, or installs the app. */
  readonly authorizeUrl: string | null
  readonly installUrl: string | null
  readonly reason: string | null
}

/**
 * The runtime list behind validateProviderBindState. ProviderBinding.state spells out the same
 * names, so a new state belongs in both places.
 */
export const BINDING_STATES = [
  ...['none', 'pending', 'awaiting_confirmation', 'confirmed', 'expired', 'failed', 'revoked', 'superseded'],
] as const
/**
 * ProviderBinding.actions repeats these names as a type; keep the two in step.
 */
export const BINDING_ACTIONS = [
  ...['open_connect_url', 'cancel', 'retry', 'revoke', 'open_provider', 'add_to_group'],
] as const

/** Of a Telegram or X account. */
export interface ProviderBinding {
  readonly provider: LinkedProvider
  readonly state:
    | 'none'
    | 'pending'
    | 'awaiting_confirmation'
    | 'confirmed'
    | 'expired'
    | 'failed'
    | 'revoked'
    | 'superseded'
  readonly attemptId: string | null
  readonly bindingId: string | null
  readonly principalId: string | null
  readonly principalName: string | null
  /** Telegram: the bot. X: the account. */
  readonly scopeId: string | null
  readonly scopeName: string | null
  readonly connectUrl: string | null
  /**
   * Any finite number passes the validator; null stands for no expiry given.
   */
  readonly expiresAt: number | null
  readonly reason: string | null
  readonly remediationUrl: string | null
  readonly actions: readonly ('open_connect_url' | 'cancel' | 'retry' | 'revoke' | 'open_provider' | 'add_to_group')[]
}

type PrefsField = (typeof PREFS_PATCH_FIELDS)[number]
/** Null clears a field, and what is missing stays. */
export type PrefsPatch = Readonly<Partial<Record<PrefsField, string | null>>>
export type WorkspacePrefs = Readonly<Record<PrefsField, string | null>> & {
  readonly workspace: string
  readonly teamId?: string | null
}

/**
 * Gives every preference field the same rule, so a name added to PREFS_PATCH_FIELDS is checked in
 * each message that carries preferences.
 */
const fieldsOf = <T>(rule: T) => Object.fromEntries(PREFS_PATCH_FIELDS.map((name) => [name, rule]))

export function validateBindStart(payload: unknown): string | null {
  const path = 'bind.start'
  if (!isObject(payload)) return `${path} must be an object`
  const { purpose, email, teamId } = payload
  if (purpose !== undefined && purpose !== 'communications') return `${path}.purpose must be communications`
  // Only the @ is looked for, so "a@" passes. An explicit null is refused; leaving the field out
  // is not.
  if (email !== undefined && !(typeof email === 'string' && email.includes('@'))) {
    return `${path}.email, when present, must be an email-like string`
  }
  return maybeTextOrNull(teamId, `${path}.teamId`)
}

export function validateBindRevoke(payload: unknown): string | null {
  const path = 'bind.revoke'
  if (!isObject(payload)) return `${path} must be an object`
  // This message is closed: a stray key is an error and not ignored. A payload with teamId and foo
  // fails with "bind.revoke.foo is not a known field".
  const unknown = Object.keys(payload).find((name) => name !== 'teamId' && name !== 'pendingOnly')
  if (unknown !== undefined) return `${path}.${unknown} is not a known field`
  return checkFields(payload, path, { teamId: maybeTextOrNull, pendingOnly: maybeFlag })
}

/**
 * Shared by both lists of bind.state. It has no rule for displaced or enabled; the latter is
 * checked separately below.
 */
const BINDING = { teamId: nonEmpty, teamName: textOrNull, slackUserId: nonEmpty, slackUserName: textOrNull }

export function validateBindState(payload: unknown): string | null {
  const path = 'bind.state'
  if (!isObject(payload)) return `${path} must be an object`
  const { communications, bindings } = payload
  // The order matters: the second step reads enabled straight off each entry, which would throw on
  // a null entry, so the list rule has to come before it.
  return firstOf([
    () => maybe(listOf(BINDING))(communications, `${path}.communications`),
    () =>
      Array.isArray(communications) && !communications.every((one) => typeof one.enabled === 'boolean')
        ? `${path}.communications.enabled must be boolean`
        : null,
    () => listOf(BINDING)(bindings, `${path}.bindings`),
  ])
}

export const validateBindProgress = (payload: unknown): string | null =>
  checkFields(payload, 'bind.progress', {
    ...{ teamId: textOrNull, state: oneOf(['pending', 'failed', 'confirmed']), message: textOrNull },
    ...{ authorizeUrl: textOrNull, installUrl: textOrNull, reason: textOrNull },
  })

export const validatePrefsSet = (payload: unknown): string | null =>
  checkFields(payload, 'prefs.set', {
    ...{ requestId: nonEmpty, workspace: nonEmpty },
    ...fieldsOf(maybeTextOrNull),
    teamId: maybeTextOrNull,
  })

export function validatePrefsState(payload: unknown): string | null {
  const path = 'prefs.state'
  const failure = checkFields(payload, path, {
    ...{ replyTo: textOrNull, bound: flag },
    prefs: listOf({ workspace: nonEmpty, ...fieldsOf(textOrNull), teamId: maybeTextOrNull }),
  })
  // The object test also narrows the type for the lines below, which read the payload's fields.
  if (failure !== null || !isObject(payload)) return failure
  // An unbound desktop can't have preferences: bound false with one entry fails, bound false with
  // an empty list passes, and bound true takes either.
  const isEmpty = Array.isArray(payload.prefs) && !payload.prefs.length
  return payload.bound || isEmpty ? null : `${path}.prefs must be empty when bound is false`
}

/**
 * One rule for the provider field, put into the tables below by shorthand under that same name.
 */
const provider = oneOf(LINKED_PROVIDERS)

export function validateProviderBindStart(payload: unknown): string | null {
  const path = 'provider.bind.start'
  const failure = checkFields(payload, path, { requestId: nonEmpty, provider })
  // An absent scopeId ends the check here, so the rule below sees only values that were really
  // sent.
  if (failure !== null || !isObject(payload) || payload.scopeId === undefined) return failure
  // The rule's own message is thrown away for a fuller one, which is why its path can be empty. A
  // null result passes through as valid.
  return nonEmptyOrNull(payload.scopeId, '') && `${path}.scopeId must be a non-empty string or null when present`
}

/**
 * Cancelling names the attempt, while revoking names the binding that came of one.
 */
export const validateProviderBindCancel = (payload: unknown): string | null =>
  checkFields(payload, 'provider.bind.cancel', { requestId: nonEmpty, provider, attemptId: nonEmpty })

export const validateProviderBindRevoke = (payload: unknown): string | null =>
  checkFields(payload, 'provider.bind.revoke', { requestId: nonEmpty, provider, bindingId: nonEmpty })

export const validateProviderBindState = (payload: unknown): string | null =>
  checkFields(payload, 'provider.bind.state', {
    ...{ provider, state: oneOf(BINDING_STATES) },
    ...{ attemptId: textOrNull, bindingId: textOrNull, principalId: textOrNull, principalName: textOrNull },
    ...{ scopeId: textOrNull, scopeName: textOrNull, connectUrl: textOrNull, reason: textOrNull },
    remediationUrl: textOrNull,
    // Number.isFinite doesn't convert, so a numeric string is refused along with NaN and the
    // infinities.
    expiresAt: (value, path) =>
      value === null || Number.isFinite(value) ? null : `${path} must be a finite number or null`,
    // An empty list passes, as there may be nothing to do. One unknown action fails the whole
    // list.
    actions: (value, path) =>
      Array.isArray(value) && value.every((action) => oneOf(BINDING_ACTIONS)(action, '') === null)
        ? null
        : `${path} must be a list of: ${BINDING_ACTIONS.join(', ')}`,
  })

/**
 * The prefix is the caller's path, so that a failure is reported under the message in which the
 * selector is embedded.
 */
export function validateProviderPrefsSelector(payload: unknown, prefix: string): string | null {
  const failure = checkFields(payload, prefix, { provider, bindingId: nonEmptyOrNull, scopeId: nonEmptyOrNull })
  if (failure !== null || !isObject(payload)) return failure
  // True when just one of the two is null. With bindingId "b" and scopeId null it compares false
  // with true and passes; two nulls or two ids fail.
  const isOne = (payload.bindingId === null) !== (payload.scopeId === null)
  return isOne ? null : `${prefix} must select exactly one of bindingId or scopeId`
}

export function validateProviderPrefsSet(payload: unknown): string | null {
  const path = 'provider.prefs.set'
  if (!isObject(payload)) return `${path} must be an object`
  // The selector is checked on the same flat payload, not on a nested object. The path test
  // refuses a leading slash or backslash and a drive such as "C:/work", while "team/app" passes.
  return firstOf([
    () => nonEmpty(payload.requestId, `${path}.requestId`),
    () => validateProviderPrefsSelector(payload, path),
    () => nonEmpty(payload.workspace, `${path}.workspace`),
    () =>
      /^(?:[\\/]|[a-z]:[\\/])/i.test(String(payload.workspace))
        ? `${path}.workspace must not be an absolute path`
        : null,
    () => checkFields(payload, path, fieldsOf(maybeTextOrNull)),
  ])
}

/**
 * Null is a value that can be sent and counts as a change; a field left out doesn't.
 */
export interface BehaviorPatch {
  readonly emojiReactions?: (typeof TELEGRAM_EMOJI_REACTIONS)[number] | null
  readonly replyQuoteDm?: (typeof TELEGRAM_REPLY_QUOTE_DM)[number] | null
  readonly replyQuoteGroup?: (typeof TELEGRAM_REPLY_QUOTE_GROUP)[number] | null
}

/**
 * Wraps oneOf so that missing and null values pass, and anything else must be among the allowed
 * names.
 */
const maybeChoice =
  (allowed: readonly string[]) =>
  (value: unknown, path: string): string | null =>
    value === undefined || value === null ? null : oneOf(allowed)(value, path)

export function validateProviderBehaviorSet(payload: unknown): string | null {
  const path = 'provider.behavior.set'
  if (!isObject(payload)) return `${path} must be an object`
  const { groupActivation } = payload
  // Used twice: as the rules for the fields, and through its keys as the names that count towards
  // the "at least one" check. A field sent as null satisfies that check, an undefined one doesn't.
  const behavior = {
    emojiReactions: maybeChoice(TELEGRAM_EMOJI_REACTIONS),
    replyQuoteDm: maybeChoice(TELEGRAM_REPLY_QUOTE_DM),
    replyQuoteGroup: maybeChoice(TELEGRAM_REPLY_QUOTE_GROUP),
  }
  return firstOf([
    () => checkFields(payload, path, { requestId: nonEmpty, provider: oneOf(['telegram']), bindingId: nonEmpty }),
    () => checkFields(payload, path, behavior),
    () => validateGroupActivationPatch(groupActivation, `${path}.groupActivation`),
    () =>
      [...Object.keys(behavior), 'groupActivation'].every((name) => payload[name] === undefined)
        ? `${path} must include at least one behavior field or a groupActivation patch`
        : null,
  ])
}

/**
 * One spelling per id: a minus, no leading zero, at most 16 digits. "-0" and "-012" don't match.
 */
const GROUP_CHAT_ID = /^-[1-9]\d{0,15}$/

export function validateGroupActivationPatch(patch: unknown, path: string): string | null {
  const failure = maybeObject(patch, path)
  // A patch that maybeObject accepts without its being an object has nothing more to check.
  if (failure !== null || !isObject(patch)) return failure
  const { chatId, value } = patch
  // Sixteen digits reach beyond 2 ** 52, which is 4503599627370496, so the pattern alone isn't
  // enough: "-9999999999999999" matches it and is stopped by the comparison. An id sent as a
  // number is refused.
  if (typeof chatId !== 'string' || !GROUP_CHAT_ID.test(chatId) || -Number(chatId) >= 2 ** 52) {
    return `${path}.chatId must be a canonical negative Telegram group chat id within the 52-bit Bot API range`
  }
  const isRight = value === null || value === TELEGRAM_GROUP_ACTIVATION_ALWAYS
  return isRight ? null : `${path}.value must be '${TELEGRAM_GROUP_ACTIVATION_ALWAYS}' or null`
}

/**
 * Only the envelope is checked; what args must hold for a given tool isn't looked at here.
 */
export function validateToolRequest(payload: unknown): string | null {
  return checkFields(payload, 'tool.request', {
    ...{ requestId: nonEmpty, tool: nonEmpty, args: maybeObject, teamId: maybeTextOrNull },
  })
}

export function validateToolResponse(payload: unknown): string | null {
  const path = 'tool.response'
  const failure = checkFields(payload, path, { replyTo: nonEmpty, ok: flag })
  if (failure !== null || !isObject(payload)) return failure
  // The ok flag decides the shape of error: forbidden on success, required on failure. With ok
  // false and no error the answer is "tool.response.error must be an object when ok is false".
  const { ok, error } = payload
  if (ok) return error === undefined || error === null ? null : `${path}.error must be absent or null when ok is true`
  if (!isObject(error)) return `${path}.error must be an object when ok is false`
  return checkFields(error, `${path}.error`, { code: nonEmpty, message: nonEmpty })
}

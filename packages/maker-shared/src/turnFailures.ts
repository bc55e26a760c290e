import { CONTEXT_OVERFLOW } from './contextOverflow'
import { parseJsonRecord, textOf } from './records'
import type { SessionMessage } from './sessionRecords'
import type { TextKey } from './texts'
import { extractUsageLimitRecoveryHint } from './usageLimits'

/** Why a turn stopped or a message was refused, as the host or the agent tells it. */
export interface Failure {
  /** In English, and in the words of whoever failed. */
  readonly message: string
  /** What the host and the agents call it. */
  readonly codes: readonly string[]
  /** When the usage limit ends that was reached. */
  readonly resetAtMs?: number | undefined
}

export interface Advice {
  readonly textKey: TextKey
  /** Where the user can mend it. */
  readonly place?: 'provider' | 'agents' | 'piPackages' | 'newSession'
  /** The agent can go on with a summary of the conversation. */
  readonly needsRoom?: boolean
  /** The failure's own words say more than the text. */
  readonly hasDetails: boolean
}

/** Failures that the host names: its sentence says what our text says. */
const BY_CODE: Readonly<Record<string, Omit<Advice, 'hasDetails'>>> = {
  AGENT_NOT_AUTHENTICATED: { textKey: 'chat.error.signIn', place: 'provider' },
  WORKDIR_MISSING: { textKey: 'chat.error.folderMissing', place: 'newSession' },
  SESSION_NOT_FOUND: { textKey: 'chat.error.sessionGone', place: 'newSession' },
  SESSION_RUNNING: { textKey: 'chat.error.restarting' },
  CREDENTIAL_SWITCH_BUSY: { textKey: 'chat.error.loginChanging' },
  HOST_NOT_READY: { textKey: 'chat.error.notReady' },
  DISPATCH_INTERRUPTED: { textKey: 'chat.error.closedWhileSending' },
  HISTORY_NOT_LOADED: { textKey: 'chat.error.notLoaded' },
  'app-exit': { textKey: 'chat.error.closed' },
  turn_stalled: { textKey: 'chat.error.stalled' },
  upstream_idle: { textKey: 'chat.error.stalled' },
  'empty-response': { textKey: 'chat.error.silent' },
  'yield-continuation-not-retrieved': { textKey: 'chat.error.unfinished' },
  conversation_restarted: { textKey: 'chat.error.memoryLost' },
  background_work_ended: { textKey: 'chat.error.workEnded' },
  remote_agent_lost: { textKey: 'chat.error.computerLost' },
  remote_agent_closed: { textKey: 'chat.error.computerRefused' },
  pi_package_changed: { textKey: 'settings.piPackages.notice.changed', place: 'piPackages' },
  tool_use_loop_detected: { textKey: 'chat.error.loop' },
  compaction_storm: { textKey: 'chat.error.contextFull', place: 'newSession' },
}

/** The others, by what is said of them. The first one that fits counts: the more exact ones stand further up. */
const BY_WORDS: readonly (readonly [RegExp, Omit<Advice, 'hasDetails'>])[] = [
  [/tool_server_failed/, { textKey: 'chat.error.toolServerMissing' }],
  [/remote_agent_unreachable/, { textKey: 'chat.error.computerAway' }],
  [/skill_command_refused/, { textKey: 'chat.error.skillCommand' }],
  [/program could not be fetched/, { textKey: 'chat.error.programMissing', place: 'agents' }],
  [/failed to load extension/i, { textKey: 'settings.piPackages.notice.broken', place: 'piPackages' }],
  [/disk is full|\bSQLITE_(FULL|IOERR)|\bENOSPC\b|\bEDQUOT\b/i, { textKey: 'chat.error.diskFull' }],
  [
    /switched off in the settings|has no API key in the settings|select an available provider/,
    { textKey: 'chat.error.providerOut', place: 'provider' },
  ],
  [/is paused: its owner has done that/, { textKey: 'chat.error.sharePaused' }],
  [/is no longer shared with you/, { textKey: 'chat.error.shareEnded' }],
  [/its owner's computer is off or offline/, { textKey: 'chat.error.shareAway' }],
  [/nobody is signed in to/i, { textKey: 'chat.error.signIn', place: 'provider' }],
  [/Save its text as a file/, { textKey: 'chat.error.messageTooLong' }],
  [/attachment has no file/, { textKey: 'chat.error.attachmentGone' }],
  [/goes on on another computer/, { textKey: 'chat.error.movedAway' }],
  [/too many messages are waiting/i, { textKey: 'chat.error.queueFull' }],
  [/no model is chosen/, { textKey: 'chat.error.noModel' }],
  [/the address of the provider/, { textKey: 'chat.error.wrongAddress', place: 'provider' }],
  [CONTEXT_OVERFLOW, { textKey: 'chat.error.contextFull', place: 'newSession', needsRoom: true }],
  [
    /billing_error|credit balance|insufficient.(quota|balance|funds)|quota exceeded\. check your plan|\b402\b/i,
    { textKey: 'chat.error.noCredit', place: 'provider' },
  ],
  [/model_not_found|selected model|\b404\b/i, { textKey: 'chat.error.modelMissing' }],
  [/subscription_workspace_override/i, { textKey: 'chat.error.folderSettings' }],
  [/request.too.large|\b413\b/i, { textKey: 'chat.error.tooLarge', place: 'newSession', needsRoom: true }],
  [/org_not_allowed|\b403\b/i, { textKey: 'chat.error.refused', place: 'provider' }],
  [
    /authentication_|not logged in|invalid.(x.)?api.key|unauthori[sz]ed|\b401\b/i,
    { textKey: 'chat.error.signIn', place: 'provider' },
  ],
  [/rate.?limit|usage.?limit|quota|too many requests|\b429\b/i, { textKey: 'chat.error.usageLimit' }],
  [/overloaded|at capacity|\b529\b/i, { textKey: 'chat.error.overloaded' }],
  [
    /ECONN|ETIMEDOUT|ENOTFOUND|EAI_AGAIN|network|fetch failed|socket hang up|connection error|timed out|routing discovery failed/i,
    { textKey: 'chat.error.network', place: 'provider' },
  ],
  [/max_output_tokens/i, { textKey: 'chat.error.answerTooLong' }],
  [/server_error|stream_interrupted|\b5\d\d\b/i, { textKey: 'chat.error.providerFault' }],
  [/invalid_request|\b400\b/i, { textKey: 'chat.error.notUnderstood' }],
  [/agent_process_ended|process_exit/, { textKey: 'chat.error.agentEnded' }],
  [/REHYDRATE_FAILED|resume_session_not_found/, { textKey: 'chat.error.notResumed', place: 'newSession' }],
  [/LAZY_CREATE_FAILED|start_failed/, { textKey: 'chat.error.notStarted', place: 'agents' }],
  [/SEND_FAILED/, { textKey: 'chat.error.notSent' }],
]

/** What the user can do about a failure. */
export function adviceFor({ message, codes }: Failure): Advice {
  const named = codes.map((code) => BY_CODE[code]).find((advice) => advice !== undefined)
  if (named) return { ...named, hasDetails: false }
  const words = [...codes, message].join('\n')
  const known = BY_WORDS.find(([pattern]) => pattern.test(words))?.[1]
  return { ...(known ?? { textKey: 'chat.error.general' }), hasDetails: message !== '' }
}

/** A failure as its row in the conversation holds it. */
export function readFailure({ content, agentMeta, createdAt }: SessionMessage): Failure {
  const record = parseJsonRecord(content)
  const { message, reason = agentMeta?.reason, sdkError, errorStatus } = record ?? {}
  return {
    message: record ? (textOf(message) ?? '') : content,
    resetAtMs: extractUsageLimitRecoveryHint(record, Date.parse(createdAt))?.resetAtMs ?? undefined,
    codes: [reason, sdkError, errorStatus && String(errorStatus)].flatMap((code) => textOf(code) ?? []),
  }
}

/** The row of the failure that ended the last turn. */
export function lastFailure(messages: readonly SessionMessage[]): SessionMessage | undefined {
  const last = messages.findLast(({ role }) => role === 'user' || role === 'error')
  return last?.role === 'error' ? last : undefined
}

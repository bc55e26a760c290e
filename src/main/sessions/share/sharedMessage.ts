import { parseAgentKind, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { authorityOf, readAuthority } from '@marnu/maker-shared/authority'
import { harmlessInput } from '@marnu/maker-shared/harmlessInput'
import { REMOTE_MEDIA_ROOT } from '@marnu/maker-shared/mediaAddress'
import type { MessageRole } from '@marnu/maker-shared/messageRoles'
import { isRecord, type JsonRecord, parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import { sanitizeSourceName } from '@marnu/maker-shared/references/messageSource'
import { MAX_ID_CHARS } from './limits'

/** A row of the conversation, as it stands in a file. */
export interface SharedMessage {
  readonly id: string
  readonly clientId: string
  readonly role: string
  readonly content: string
  readonly toolUseId: string | null
  /** JSON. */
  readonly agentMeta: string | null
  readonly agentKind: string | null
  readonly createdAt: number
  readonly rewindAt: number | null
}

/** What was said and done. Other rows belong to the work of the app that wrote them. */
export const SHARED_ROLES: readonly MessageRole[] = [
  ...['user', 'assistant', 'thinking', 'tool_use', 'tool_result', 'image', 'ask_user', 'plan_review', 'error'],
  ...['compact_boundary', 'agent_switch', 'context_rebuild', 'task_prompt'],
] as MessageRole[]

/** What a message may say about itself. Who wrote it with which rights, and what it sets going, only the app knows. */
const KEPT_META = [
  ...['uuid', 'parentUuid', 'parentToolUseId', 'transcriptParentUuid', 'sdkSessionId', 'model', 'stopReason'],
  ...['requestId', 'usage', 'autoResume', 'delivery', 'turnCompleted', 'turnStopped', 'turnUsageDetails', 'filePatch'],
  ...['callOutcome', 'agentTaskStatus', 'isError', 'reason', 'isSyntheticTrigger', 'isContinuationTrigger'],
  'originalSyntheticTrigger',
]

/**
 * A message from a file, of which somebody else may have written every word: null for one that isn't taken over, undefined
 * for what is none.
 */
export function readSharedMessage(value: unknown, now: number): SharedMessage | null | undefined {
  if (!isRecord(value)) return undefined
  const { clientId, role, content, createdAt, toolUseId, agentMeta, agentKind, rewindAt } = value
  if (typeof clientId !== 'string' || typeof role !== 'string' || typeof content !== 'string') return undefined
  if (typeof createdAt !== 'number' || !Number.isSafeInteger(createdAt) || createdAt < 0) return undefined
  if (!clientId || clientId.length > MAX_ID_CHARS) return undefined
  if (!SHARED_ROLES.some((known) => known === role) || typeof rewindAt === 'number') return null
  const kind = parseAgentKind(agentKind)
  return {
    id: textOf(value.id) ?? '',
    clientId,
    role,
    content: harmlessContent(role, content),
    toolUseId: textOf(toolUseId) ?? null,
    agentMeta: keptMeta(agentMeta),
    agentKind: kind ? toStoredAgentKind(kind) : null,
    // All that is said from now on comes after it.
    createdAt: Math.min(createdAt, now),
    rewindAt: null,
  }
}

function keptMeta(agentMeta: unknown): string | null {
  const meta = parseJsonRecord(textOf(agentMeta)) ?? {}
  const told = KEPT_META.flatMap((name) => (meta[name] === undefined ? [] : [[name, meta[name]]]))
  const kept = { ...Object.fromEntries(told), ...otherSpeaker(meta) }
  return Object.keys(kept).length ? JSON.stringify(kept) : null
}

/** The words of guests and of other sessions' agents don't become the user's. Nobody gets more rights by saying so. */
function otherSpeaker(meta: JsonRecord): JsonRecord {
  const { speaker } = readAuthority(meta)
  if (speaker === 'guest') {
    const { memberId, displayName } = recordOf(meta.sharedTaskAuthor)
    const author = { memberId: textOf(memberId)?.slice(0, MAX_ID_CHARS), displayName: sanitizeSourceName(displayName) }
    return { authority: authorityOf(speaker), sharedTaskAuthor: author }
  }
  if (speaker !== 'agent') return {}
  const { senderSessionTitle } = recordOf(meta.origin)
  return { origin: { kind: 'session', senderSessionTitle: sanitizeSourceName(senderSessionTitle) } }
}

function harmlessContent(role: string, content: string): string {
  // They would ask the user's other computers for files.
  const local = content.replaceAll(REMOTE_MEDIA_ROOT, 'marnu-remote-media:')
  if (role === 'user') return harmlessInput(local)
  if (role !== 'agent_switch') return local
  // The agent that had the session before has no memory of it here.
  const line = parseJsonRecord(local)
  return line ? JSON.stringify({ ...line, fromSdkSessionId: null }) : local
}

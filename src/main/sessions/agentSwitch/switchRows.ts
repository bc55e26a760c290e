import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { type AgentSwitchBoundary, formatAgentSwitchBoundary, parseAgentSwitchBoundary } from './boundary'
import type { ToldMessage } from './handoff'
import { ACCOUNT_MESSAGES, RESULT_CHAR_CAP } from './limits'

export interface StoredBoundary {
  readonly clientId: string
  readonly createdAt: number
  readonly boundary: AgentSwitchBoundary
}

/** Before this the user has made the agent forget everything. */
export async function findBeginning({ db }: OwnerWork, sessionId: string): Promise<number> {
  const row = await db.queryOne<{ clearedAt: number }>(
    `SELECT max(
       coalesce((SELECT cleared_at FROM sessions WHERE id = ?), -1),
       coalesce((SELECT max(created_at) FROM messages WHERE session_id = ? AND role = 'compact_boundary'
         AND rewind_at IS NULL AND json_valid(content) AND json_extract(content, '$.trigger') = 'clear'), -1)
     ) AS clearedAt`,
    [sessionId, sessionId],
  )
  return row?.clearedAt ?? -1
}

/** The switches that still count, the latest first. */
export async function listBoundaries(owner: OwnerWork, sessionId: string, limit = 50): Promise<StoredBoundary[]> {
  const rows = await owner.db.query<{ clientId: string; createdAt: number; content: string }>(
    `SELECT client_id AS clientId, created_at AS createdAt, content FROM messages
     WHERE session_id = ? AND role = 'agent_switch' AND rewind_at IS NULL
     ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    [sessionId, limit],
  )
  return rows.flatMap(({ content, ...row }) => {
    const boundary = parseAgentSwitchBoundary(content)
    return boundary ? [{ ...row, boundary }] : []
  })
}

/** Where the agent left a conversation of its own that still fits what the user sees. */
export async function findOwnConversation(
  owner: OwnerWork,
  sessionId: string,
  agentKind: AgentKind,
): Promise<{ readonly sdkSessionId: string; readonly leftAt: number } | null> {
  const left = (await listBoundaries(owner, sessionId)).find(
    ({ boundary }) => boundary.fromAgentKind === agentKind && boundary.fromSdkSessionId,
  )
  const sdkSessionId = left?.boundary.fromSdkSessionId
  if (!left || !sdkSessionId || left.createdAt <= (await findBeginning(owner, sessionId))) return null
  const takenBack = await owner.db.queryOne(
    'SELECT 1 FROM messages WHERE session_id = ? AND created_at <= ? AND rewind_at > ? LIMIT 1',
    [sessionId, left.createdAt, left.createdAt],
  )
  return takenBack ? null : { sdkSessionId, leftAt: left.createdAt }
}

/** The messages in this stretch of time, the oldest first; long results of tools come with their beginning. */
export async function readToldMessages(
  owner: OwnerWork,
  sessionId: string,
  { after, until }: { readonly after: number; readonly until: number },
): Promise<readonly ToldMessage[]> {
  const rows = await owner.db.query<ToldMessage>(
    `SELECT role, iif(role = 'tool_result', substr(content, 1, ${RESULT_CHAR_CAP}), content) AS content,
       tool_use_id AS toolUseId, agent_meta AS agentMeta
     FROM messages
     WHERE session_id = ? AND rewind_at IS NULL AND created_at > ? AND created_at <= ?
       AND role IN ('user', 'assistant', 'tool_use', 'tool_result', 'image', 'ask_user', 'plan_review')
     ORDER BY created_at DESC, rowid DESC LIMIT ${ACCOUNT_MESSAGES}`,
    [sessionId, Math.max(after, await findBeginning(owner, sessionId)), until],
  )
  return rows.toReversed()
}

/** The time just before the input, so that it stands below the line; the end, when something has followed it already. */
export async function findSwitchTime(owner: OwnerWork, sessionId: string, inputClientId: string): Promise<number> {
  const row = await owner.db.queryOne<{ inputAt: number | null; latest: number | null }>(
    `SELECT max(iif(client_id = ?, created_at, NULL)) AS inputAt, max(iif(client_id = ?, NULL, created_at)) AS latest
     FROM messages WHERE session_id = ? AND rewind_at IS NULL`,
    [inputClientId, inputClientId, sessionId],
  )
  const latest = row?.latest ?? -1
  return row?.inputAt && latest < row.inputAt ? row.inputAt - 1 : Math.max(Date.now(), latest)
}

export async function updateBoundary(owner: OwnerWork, sessionId: string, stored: StoredBoundary): Promise<void> {
  const { clientId, boundary } = stored
  const content = formatAgentSwitchBoundary(boundary)
  await repeatAfterLoss(() => owner.db.tx('message.updateContent', { sessionId, clientId, content }))
}

/** The switch did not happen after all. */
export async function removeBoundary(owner: OwnerWork, sessionId: string, clientId: string): Promise<void> {
  await repeatAfterLoss(() =>
    owner.db.exec(
      `UPDATE messages SET rewind_at = ? WHERE session_id = ? AND client_id = ? AND role = 'agent_switch'
         AND rewind_at IS NULL`,
      [Date.now(), sessionId, clientId],
    ),
  )
  owner.push(sessionChannels.localDb.messages.onDeleted, { sessionId, clientId, clientIds: [clientId] })
}

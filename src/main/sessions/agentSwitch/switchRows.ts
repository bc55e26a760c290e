/*
 * Reads and changes the message rows on which a switch of agents rests: the lines that carry an
 * account, the messages to retell, and the points where an agent left. The readers skip rows with
 * a rewind time and stop at the moment when the user last cleared the conversation, so nothing
 * forgotten is told again. A switch uses them to find an earlier conversation of the new agent, to
 * choose a time for its line and to gather what that agent missed. Later the same line is
 * rewritten as the account is heard, or marked as taken back.
 */
import { type AgentKind, parseAgentKind } from '@marnu/maker-shared/agentKinds'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { repeatAfterLoss } from '../../localDb'
import { type Account, parseAccount, parseAgentSwitchBoundary } from './boundary'
import type { ToldMessage } from './handoff'
import { ACCOUNT_MESSAGES, KNOWN_SWITCHES, RESULT_CHAR_CAP } from './limits'

/** The latest line of a conversation below which an agent may have to be told what came before. */
export interface StoredAccount {
  readonly clientId: string
  readonly createdAt: number
  /** Who had the conversation before, and who has it since. */
  readonly fromAgentKind: AgentKind | null
  readonly toAgentKind: AgentKind | null
  readonly account: Account
  /** All that its row says. */
  readonly content: JsonRecord
}

/** Before this the user has made the agent forget everything. */
export async function findBeginning({ db }: OwnerWork, sessionId: string): Promise<number> {
  // The later of two times wins: a session cleared at 500 with a clear boundary at 800 begins at
  // 800. Each part falls back to -1 because SQLite's max of several values is null as soon as one
  // of them is.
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

export async function findLatestAccount(owner: OwnerWork, sessionId: string): Promise<StoredAccount | null> {
  const row = await owner.db.queryOne<{ clientId: string; createdAt: number; content: string }>(
    `SELECT client_id AS clientId, created_at AS createdAt, content FROM messages
     WHERE session_id = ? AND role IN ('agent_switch', 'context_rebuild') AND rewind_at IS NULL
     ORDER BY created_at DESC, rowid DESC LIMIT 1`,
    [sessionId],
  )
  const content = parseJsonRecord(row?.content)
  // A line from the very moment of the clearing counts as forgotten too: with a beginning of 800,
  // one at 800 is dropped and one at 801 stays.
  if (!row || !content || row.createdAt <= (await findBeginning(owner, sessionId))) return null
  const { clientId, createdAt } = row
  // A row that names just a source agent has the same one on both sides: the agent goes on with
  // the session and has news to hear.
  const rebuiltKind = parseAgentKind(content.sourceAgentKind)
  return {
    clientId,
    createdAt,
    fromAgentKind: parseAgentKind(content.fromAgentKind) ?? rebuiltKind,
    toAgentKind: parseAgentKind(content.toAgentKind) ?? rebuiltKind,
    account: parseAccount(content),
    content,
  }
}

/** Where the agent left a conversation of its own that still fits what the user sees. */
export async function findOwnConversation(
  owner: OwnerWork,
  sessionId: string,
  agentKind: AgentKind,
): Promise<{ readonly sdkSessionId: string; readonly leftAt: number; readonly contextTokens: number } | null> {
  const rows = await owner.db.query<{ createdAt: number; content: string }>(
    `SELECT created_at AS createdAt, content FROM messages
     WHERE session_id = ? AND role = 'agent_switch' AND rewind_at IS NULL AND created_at > ?
     ORDER BY created_at DESC, rowid DESC LIMIT ${KNOWN_SWITCHES}`,
    [sessionId, await findBeginning(owner, sessionId)],
  )
  // The newest fitting line decides. Lines on which this agent left without a conversation id are
  // passed over, and the search goes on to older ones.
  for (const { createdAt: leftAt, content } of rows) {
    const boundary = parseAgentSwitchBoundary(content)
    if (boundary?.fromAgentKind !== agentKind || !boundary.fromSdkSessionId) continue
    // Looks for something the agent still remembers but the user has since taken back. If it left
    // at 100 and a message from 90 was rewound at 150, its record no longer fits; one rewound at
    // 80 was gone before it left and does no harm.
    const takenBack = await owner.db.queryOne(
      'SELECT 1 FROM messages WHERE session_id = ? AND created_at <= ? AND rewind_at > ? LIMIT 1',
      [sessionId, leftAt, leftAt],
    )
    const { fromSdkSessionId: sdkSessionId, fromContextTokens: contextTokens } = boundary
    // No older line is tried after a mismatch; the caller then starts a new conversation.
    return takenBack ? null : { sdkSessionId, leftAt, contextTokens }
  }
  return null
}

/** The messages in this stretch of time, the oldest first; long results of tools come with their beginning. */
export async function readToldMessages(
  owner: OwnerWork,
  sessionId: string,
  { after, until }: { readonly after: number; readonly until: number },
): Promise<readonly ToldMessage[]> {
  // Sorted newest first so that the limit cuts off the oldest messages. The start is exclusive and
  // the end inclusive: after 100 until 200 yields 101 to 200, so what the agent saw up to its
  // leaving is not repeated.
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
  // One pass gives the time of the input itself and the latest time among all other rows; either
  // is null when there is no such row.
  const row = await owner.db.queryOne<{ inputAt: number | null; latest: number | null }>(
    `SELECT max(iif(client_id = ?, created_at, NULL)) AS inputAt, max(iif(client_id = ?, NULL, created_at)) AS latest
     FROM messages WHERE session_id = ? AND rewind_at IS NULL`,
    [inputClientId, inputClientId, sessionId],
  )
  const latest = row?.latest ?? -1
  // With the input at 1000 and the rest ending at 990, the line gets 999. If another row stands at
  // 1000 or later, or the input is not stored, the line goes to the end, and the maximum keeps it
  // from falling before the latest row when the clock is behind.
  return row?.inputAt && latest < row.inputAt ? row.inputAt - 1 : Math.max(Date.now(), latest)
}

export async function updateAccount(
  owner: OwnerWork,
  sessionId: string,
  { clientId, content, account }: StoredAccount,
): Promise<void> {
  // The account's fields come last and replace those of the same name; everything else that the
  // row says is kept.
  const update = { sessionId, clientId, content: JSON.stringify({ ...content, ...account }) }
  await repeatAfterLoss(() => owner.db.tx('message.updateContent', update))
}

/** Takes a line out of the conversation that holds no longer. */
export async function removeLine(owner: OwnerWork, sessionId: string, clientId: string): Promise<void> {
  // The row stays and is marked, which is enough for the readers above to skip it. The last
  // condition keeps the first mark when the update is repeated.
  await repeatAfterLoss(() =>
    owner.db.exec('UPDATE messages SET rewind_at = ? WHERE session_id = ? AND client_id = ? AND rewind_at IS NULL', [
      Date.now(),
      sessionId,
      clientId,
    ]),
  )
  owner.push(sessionChannels.localDb.messages.onDeleted, { sessionId, clientId, clientIds: [clientId] })
}

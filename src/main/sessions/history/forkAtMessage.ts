/*
 * Forks a conversation into a new session at a chosen message. The rows are read once and turned
 * into a place, an index that splits them: what stands before it is kept, and both the copied
 * agent record and the stored fork are cut there. The record is copied first, since the
 * transaction needs the copy's id and its renamed message ids; a failure after that discards the
 * copy and marks the new session deleted.
 */
import { type ForkResult, type MessageAddress, sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { textOf } from '@marnu/maker-shared/records'
import type { OwnerWork } from '../../foundation/ownerWork'
import { selectSession } from '../rows/sessionQueries'
import { leaveRecord } from './agentRecord'
import { copyRecord, discardCopy } from './copyRecord'
import { readUserMessages } from './historyMessages'
import { findMessage, findNextTurn, findTurnStart } from './historyPlaces'
import { type HistoryRow, readConversation, readRows } from './historyRows'
import type { HistoryDeps } from './types'

/**
 * Stores a session with this id that begins with a copy of the conversation, up to an answer or to before a message of the
 * user. One that is there already was made by the same request.
 */
export async function forkAtMessage(
  deps: HistoryDeps,
  owner: OwnerWork,
  { sessionId, clientId }: MessageAddress,
  id: string,
): Promise<ForkResult> {
  const rows = await readRows(owner, sessionId)
  const target = findMessage(rows, clientId)
  const isUser = rows[target]?.role === 'user'
  // With the rows a, one, b, two, the target b at 2 gives place 2, and so does the target one at
  // 1, because the next turn begins there. Both forks keep a and one, but only the first hands b
  // back to be written again.
  const place = isUser ? findTurnStart(rows, target) : findNextTurn(rows, target)
  const messages = isUser ? await readUserMessages(owner, sessionId, rows.slice(place, target + 1)) : []
  if (!(await selectSession(owner.db, id))) await forkSession(deps, owner, sessionId, rows, place, id)
  return { sessionId: id, messages }
}

/** The copy ends before the place. */
async function forkSession(
  deps: HistoryDeps,
  owner: OwnerWork,
  sessionId: string,
  rows: readonly HistoryRow[],
  place: number,
  id: string,
): Promise<void> {
  const kept = rows.slice(0, place)
  const last = kept.at(-1)
  // A place of 0 keeps nothing, so a fork before the very first message is refused before anything
  // is copied.
  if (!last) throwIpcError('PRECONDITION_FAILED', 'Nothing was said before this message.')
  const conversation = await readConversation(owner, sessionId)
  const copy = await copyRecord(deps, conversation, rows, place)
  const idsOf = (name: string) => kept.flatMap(({ agentMeta }) => textOf(agentMeta[name]) ?? [])
  try {
    await owner.db.tx('session.fork', {
      session: await describeFork(owner, sessionId, id),
      sourceSessionId: sessionId,
      lastClientId: last.clientId,
      sdkSessionId: copy?.sdkSessionId ?? null,
      // An agent that doesn't name them anew keeps their ids.
      uuidMap: Object.fromEntries(idsOf('uuid').map((uuid) => [uuid, copy?.messageIds?.get(uuid) ?? uuid])),
      keptParentUuids: idsOf('parentUuid'),
      detachAgentSwitchSessions: true,
    })
    if (!copy) await leaveRecord(owner, id, { ...conversation, sdkSessionId: null, clearedAt: null }, last.createdAt)
  } catch (error) {
    await discardCopy(copy, deps.logger)
    // The transaction may already have gone through when leaveRecord throws, so its session has to
    // be taken out of use here. If it did not, there is no new row to mark.
    await owner.db.exec("UPDATE sessions SET status = 'deleted' WHERE id = ?", [id])
    throw error
  }
  const session = await selectSession(owner.db, id)
  if (session) owner.push(sessionChannels.localDb.sessionsPush.onCreated, { sessionId: id, session })
}

async function describeFork({ db }: OwnerWork, sessionId: string, id: string) {
  const source = await db.queryOne<{ title: string; fastMode: number }>(
    `SELECT title, workspace_kind AS workspaceKind, coalesce(model, '') AS model, effort,
       permission_mode AS permissionMode, agent_kind AS agentKind, extra_dirs AS extraDirs, source,
       working_dir AS workingDir, remote_host_id AS remoteHostId, agent_device_id AS agentDeviceId, provider_id AS providerId, fast_mode AS fastMode
     FROM sessions WHERE id = ?`,
    [sessionId],
  )
  const now = Date.now()
  // The spread comes first, so that the new id, title, parent and times win over what the source
  // holds.
  return {
    ...source,
    id,
    title: nextTitle(source?.title ?? ''),
    fastMode: source?.fastMode === 1,
    parentSessionId: sessionId,
    createdAt: now,
    updatedAt: now,
  }
}

/** "Plan", "Plan (2)", "Plan (3)". */
function nextTitle(title: string): string {
  // Without a suffix the match is null and the defaults apply: "Plan" counts as 1 and becomes
  // "Plan (2)".
  const [, name = title, count = '1'] = title.match(/^(.*) \((\d+)\)$/s) ?? []
  // An empty name stays empty instead of becoming a bare number in brackets.
  return name && `${name} (${Number(count) + 1})`
}

/*
 * Stores a fork from rows and a place that the caller has worked out, and picks the new session's
 * id itself. The agent's record is copied before the transaction, which writes the copy's ids into
 * the new session, and the windows hear of the session only once it is stored. When the
 * transaction or the step after it fails, the copy is discarded and the new session marked deleted
 * before the error goes on to the caller.
 */
import { randomUUID } from 'node:crypto'
import { sessionChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { textOf } from '@marnu/maker-shared/records'
import type { SessionHost } from '../../engine'
import type { OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { selectSession } from '../rows/sessionQueries'
import { leaveRecord } from './agentRecord'
import { copyRecord, discardCopy } from './copyRecord'
import { type HistoryRow, readConversation } from './historyRows'

interface ForkDeps {
  readonly host: Pick<SessionHost, 'requireAgent'>
  readonly logger: Logger
}

interface ForkPlace {
  readonly sessionId: string
  readonly rows: readonly HistoryRow[]
  /** The copy ends before this row. */
  readonly place: number
}

/** Stores a session that begins with a copy of another one's conversation. Answers its id. */
export async function forkSession(
  deps: ForkDeps,
  owner: OwnerWork,
  { sessionId, rows, place }: ForkPlace,
): Promise<string> {
  const kept = rows.slice(0, place)
  const last = kept.at(-1)
  if (!last) throwIpcError('PRECONDITION_FAILED', 'Nothing was said before this message.')
  // Throws NOT_FOUND for a source that is missing or deleted, while there is no copy yet that
  // would have to be discarded.
  const conversation = await readConversation(owner, sessionId)
  const copy = await copyRecord(deps, conversation, rows, place)
  // The check narrows a type that may lack messageIds; without the map each uuid is mapped to
  // itself.
  const messageIds = copy && 'messageIds' in copy ? copy.messageIds : undefined
  // A row without the named id adds nothing, because flatMap flattens the empty array away.
  const idsOf = (name: string) => kept.flatMap(({ agentMeta }) => textOf(agentMeta[name]) ?? [])
  const id = randomUUID()
  try {
    await owner.db.tx('session.fork', {
      session: await describeFork(owner, sessionId, id),
      sourceSessionId: sessionId,
      lastClientId: last.clientId,
      sdkSessionId: copy?.sdkSessionId ?? null,
      // An agent that doesn't name them anew keeps their ids.
      uuidMap: Object.fromEntries(idsOf('uuid').map((uuid) => [uuid, messageIds?.get(uuid) ?? uuid])),
      keptParentUuids: idsOf('parentUuid'),
      detachAgentSwitchSessions: true,
    })
    if (!copy) await leaveRecord(owner, id, { ...conversation, sdkSessionId: null, clearedAt: null }, last.createdAt)
  } catch (error) {
    await discardCopy(copy, deps.logger)
    await owner.db.exec("UPDATE sessions SET status = 'deleted' WHERE id = ?", [id])
    throw error
  }
  const session = await selectSession(owner.db, id)
  // If the session can't be read back, no window is told, but the id is still returned.
  if (session) owner.push(sessionChannels.localDb.sessionsPush.onCreated, { sessionId: id, session })
  return id
}

async function describeFork({ db }: OwnerWork, sessionId: string, id: string) {
  const source = await db.queryOne<{ title: string; fastMode: number }>(
    `SELECT title, workspace_kind AS workspaceKind, coalesce(model, '') AS model, effort,
       permission_mode AS permissionMode, agent_kind AS agentKind, extra_dirs AS extraDirs, source,
       working_dir AS workingDir, remote_host_id AS remoteHostId, provider_id AS providerId, fast_mode AS fastMode
     FROM sessions WHERE id = ?`,
    [sessionId],
  )
  const now = Date.now()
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
  // The first group is greedy, so only the last suffix counts: "Plan (2) (3)" splits into "Plan
  // (2)" and 3 and becomes "Plan (2) (4)". The s flag lets a title contain line breaks.
  const [, name = title, count = '1'] = title.match(/^(.*) \((\d+)\)$/s) ?? []
  return name && `${name} (${Number(count) + 1})`
}

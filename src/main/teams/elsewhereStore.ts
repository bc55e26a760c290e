import { toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import { type Authority, modeOfReach, readAuthority } from '@marnu/maker-shared/authority'
import { parseJsonRecord, recordsIn, textOf } from '@marnu/maker-shared/records'
import type { NewsOfWorker, WordElsewhere, WorkerBegun, WorkerElsewhere, WorkerStatus } from '@marnu/maker-shared/teams'
import type { OwnerWork } from '../foundation/ownerWork'

// A worker on another computer has a hidden session here that stands for it, with the same id. Over there a hidden session
// stands for its lead, so that the worker is one like any other.

type Db = OwnerWork['db']

/** As it comes over the line or out of the database: never the user's own word. */
export const readRights = (value: unknown): Authority =>
  readAuthority({ authority: { ...(value as object | null), speaker: 'agent' } })

/** A list of JSON without those whose ids, a list of JSON too, are bound here. */
const without = (column: string, list: string, id: string) =>
  `json_set(${column}, '$.${list}', json((SELECT json_group_array(json(value)) FROM json_each(${column}, '$.${list}')
     WHERE json_extract(value, '$.${id}') NOT IN (SELECT value FROM json_each(?)))))`

// Where the lead is

export interface WorkerAway {
  readonly sessionId: string
  readonly leadSessionId: string
  readonly label: string
  readonly status: WorkerStatus
  readonly isEnded: boolean
  /** What it has been told last. */
  readonly rights: Authority
  /** Words that may not have arrived, the oldest first. */
  readonly words: readonly WordElsewhere[]
}

/** Those that a computer has not let go yet. */
export async function listAway(db: Db, deviceId: string): Promise<readonly WorkerAway[]> {
  const rows = await db.query<
    Pick<WorkerAway, 'sessionId' | 'leadSessionId' | 'label' | 'status'> & { isEnded: 0 | 1; pending: string | null }
  >(
    `SELECT w.session_id AS sessionId, t.lead_session_id AS leadSessionId, coalesce(w.label, '') AS label, w.status,
       t.status <> 'active' OR s.status <> 'active' AS isEnded, w.pending_remote_report AS pending
     FROM orca_workers w JOIN orca_teams t ON t.id = w.team_id JOIN sessions s ON s.id = w.session_id
     WHERE w.execution_device_id = ? AND w.remote_released_at IS NULL ORDER BY w.created_at, w.id`,
    [deviceId],
  )
  return rows.map(({ isEnded, pending, ...worker }) => {
    const { rights, words } = parseJsonRecord(pending) ?? {}
    return {
      ...worker,
      isEnded: isEnded === 1,
      rights: readRights(rights),
      words: recordsIn(words).flatMap(({ clientId, text, rights }) =>
        textOf(clientId) && textOf(text) ? [{ clientId, text, rights: readRights(rights) } as WordElsewhere] : [],
      ),
    }
  })
}

/** Sessions that were opened on another computer, and never became workers. */
export async function listOrphans(db: Db, deviceId: string): Promise<readonly string[]> {
  const rows = await db.query<{ id: string }>(
    `SELECT remote_session_id AS id FROM orca_remote_opens WHERE device_id = ? AND NOT EXISTS
       (SELECT 1 FROM orca_workers WHERE execution_device_id = device_id
          AND orca_workers.remote_session_id = orca_remote_opens.remote_session_id)`,
    [deviceId],
  )
  return rows.map(({ id }) => id)
}

/** Computers where something of this one still is. */
export async function listComputers(db: Db): Promise<readonly string[]> {
  const all = `SELECT device_id AS id FROM orca_remote_opens UNION
    SELECT execution_device_id FROM orca_workers WHERE execution_device_id IS NOT NULL AND remote_released_at IS NULL`
  return (await db.query<{ id: string }>(all)).map(({ id }) => id)
}

export async function noteOpening(db: Db, deviceId: string, sessionId: string, now: number): Promise<void> {
  await db.exec('INSERT OR IGNORE INTO orca_remote_opens (device_id, remote_session_id, created_at) VALUES (?, ?, ?)', [
    deviceId,
    sessionId,
    now,
  ])
}

/** The session that stands for the worker here, and where the real one is. */
export async function placeAway(
  db: Db,
  { sessionId, label, rights, planMode }: WorkerElsewhere,
  { session: { agentKind, workingDir, model, effort } }: WorkerBegun,
  { deviceId, name }: { readonly deviceId: string; readonly name: string },
  now: number,
): Promise<void> {
  await db.exec(
    `INSERT INTO sessions (id, title, working_dir, agent_kind, model, effort, permission_mode, plan_mode_enabled, orca_role,
       hidden_at, list_preview, list_message_count, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, 'worker', ?, '', 0, ?, ?)`,
    [
      ...[sessionId, label, workingDir, toStoredAgentKind(agentKind), model, effort ?? ''],
      ...[modeOfReach(rights.reach), Number(planMode), now, now, now],
    ],
  )
  await db.exec(
    `UPDATE orca_workers SET execution_device_id = ?, remote_session_id = session_id, pending_remote_report = ?
     WHERE session_id = ?`,
    [deviceId, JSON.stringify({ computer: name, rights, words: [] }), sessionId],
  )
}

export async function addWord(db: Db, sessionId: string, word: WordElsewhere): Promise<void> {
  await db.exec(
    `UPDATE orca_workers SET pending_remote_report =
       json_set(json_insert(pending_remote_report, '$.words[#]', json(?)), '$.rights', json(?)) WHERE session_id = ?`,
    [JSON.stringify(word), JSON.stringify(word.rights), sessionId],
  )
}

/** False when it has left already. */
export async function removeWord(db: Db, sessionId: string, clientId: string): Promise<boolean> {
  const { changes } = await db.exec(
    `UPDATE orca_workers SET pending_remote_report = ${without('pending_remote_report', 'words', 'clientId')}
     WHERE session_id = ? AND EXISTS (SELECT 1 FROM json_each(pending_remote_report, '$.words')
       WHERE json_extract(value, '$.clientId') = ?)`,
    [JSON.stringify([clientId]), sessionId, clientId],
  )
  return changes > 0
}

export async function noteReleased(db: Db, deviceId: string, sessionId: string, now: number): Promise<void> {
  await db.exec('UPDATE orca_workers SET remote_released_at = ? WHERE execution_device_id = ? AND session_id = ?', [
    now,
    deviceId,
    sessionId,
  ])
  await db.exec('DELETE FROM orca_remote_opens WHERE device_id = ? AND remote_session_id = ?', [deviceId, sessionId])
}

// Where the worker is

/** Of the session that stands for the lead of this worker. */
export const leadIdOf = (workerSessionId: string): string => `lead-${workerSessionId}`

/** More would wait for a lead that never comes back. */
const MAX_REPORTS = 50

export async function placeLead(db: Db, deviceId: string, worker: WorkerElsewhere): Promise<void> {
  const { sessionId, leadSessionId, leadTitle, label: workerLabel } = worker
  const lead = { leadDeviceId: deviceId, leadSessionId, leadTitle, workerLabel, reports: [] }
  await db.exec('UPDATE sessions SET orca_remote_lead = ? WHERE id = ?', [JSON.stringify(lead), leadIdOf(sessionId)])
}

export async function hasSession(db: Db, sessionId: string): Promise<boolean> {
  return Boolean(await db.queryOne('SELECT 1 FROM sessions WHERE id = ?', [sessionId]))
}

/** Who is behind a session that stands for a lead. Undefined for a lead that is here itself. */
export async function readLeadElsewhere(db: Db, leadSessionId: string) {
  const row = await db.queryOne<{ lead: string | null }>(
    'SELECT orca_remote_lead AS lead FROM sessions WHERE id = ? AND orca_remote_lead IS NOT NULL',
    [leadSessionId],
  )
  const lead = parseJsonRecord(row?.lead)
  const [deviceId, sessionId] = [textOf(lead?.leadDeviceId), textOf(lead?.leadSessionId)]
  return deviceId && sessionId ? { deviceId, sessionId } : undefined
}

/** False when too many wait already. */
export async function keepReport(db: Db, leadSessionId: string, id: string, text: string): Promise<boolean> {
  const isKept = "SELECT 1 FROM json_each(orca_remote_lead, '$.reports') WHERE json_extract(value, '$.id') = ?"
  const { changes } = await db.exec(
    `UPDATE sessions SET orca_remote_lead = CASE WHEN EXISTS (${isKept}) THEN orca_remote_lead ELSE
       json_insert(orca_remote_lead, '$.reports[#]', json_object('id', ?, 'text', ?)) END
     WHERE id = ? AND json_array_length(orca_remote_lead, '$.reports') < ${MAX_REPORTS}`,
    [id, id, text, leadSessionId],
  )
  return changes > 0
}

export async function readReports(db: Db, leadSessionId: string): Promise<NewsOfWorker['reports']> {
  const row = await db.queryOne<{ lead: string | null }>('SELECT orca_remote_lead AS lead FROM sessions WHERE id = ?', [
    leadSessionId,
  ])
  return recordsIn(parseJsonRecord(row?.lead)?.reports) as unknown as NewsOfWorker['reports']
}

export async function forgetReports(db: Db, leadSessionId: string, ids: readonly string[]): Promise<void> {
  await db.exec(`UPDATE sessions SET orca_remote_lead = ${without('orca_remote_lead', 'reports', 'id')} WHERE id = ?`, [
    JSON.stringify(ids),
    leadSessionId,
  ])
}

/** Of one device, or of all. */
export async function listLeadsElsewhere(db: Db, deviceId: string | null): Promise<readonly string[]> {
  const rows = await db.query<{ id: string }>(
    `SELECT id FROM sessions WHERE orca_role = 'lead' AND orca_remote_lead IS NOT NULL
       AND coalesce(?, json_extract(orca_remote_lead, '$.leadDeviceId')) = json_extract(orca_remote_lead, '$.leadDeviceId')`,
    [deviceId],
  )
  return rows.map(({ id }) => id)
}

/*
 * Holds the SQL for teams, their workers and the messages between them. The functions keep no
 * state of their own and work on the database they are given. Ending a team or archiving a session
 * leaves the worker rows in place, so the queries differ in whether they ask for an active team,
 * an active session or neither. The last ones work out from message marks how a worker's turn
 * ended and whether its lead waits to hear of it, which the reports rely on after a turn and at
 * the next start.
 */
import { parseAgentKind } from '@marnu/maker-shared/agentKinds'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { OrcaTeamRecord, OrcaWorkerRecord, WorkerStatus } from '@marnu/maker-shared/teams'
import { createId } from '@paralleldrive/cuid2'
import type { TurnOutcome } from '../engine'
import type { OwnerWork } from '../foundation/ownerWork'

type Db = OwnerWork['db']

/**
 * Stops before WHERE, so that each reader adds its own condition. The aliases must match the
 * fields of OrcaTeamRecord.
 */
const TEAM = 'SELECT id, lead_session_id AS leadSessionId, status FROM orca_teams'

/**
 * insertTeam sees to one active team for a lead; should there be more, the one changed last is
 * taken.
 */
export async function readActiveTeam(db: Db, leadSessionId: string): Promise<OrcaTeamRecord | null> {
  const active = `${TEAM} WHERE lead_session_id = ? AND status = 'active' ORDER BY updated_at DESC, created_at DESC`
  return (await db.queryOne<OrcaTeamRecord>(active, [leadSessionId])) ?? null
}

export async function readTeamOfWorker(db: Db, sessionId: string): Promise<OrcaTeamRecord | null> {
  // Null also for a worker whose team has ended, though its row is still there.
  const holding = `${TEAM} WHERE status = 'active' AND id IN (SELECT team_id FROM orca_workers WHERE session_id = ?)`
  return (await db.queryOne<OrcaTeamRecord>(holding, [sessionId])) ?? null
}

/** One active team at most: two windows may ask at once. */
export async function insertTeam(db: Db, leadSessionId: string, now: number): Promise<void> {
  // Check and insert are one statement, so no other call can come between them. A second call adds
  // nothing and doesn't say so; whoever needs the id of the team reads it with readActiveTeam.
  await db.exec(
    `INSERT INTO orca_teams (id, lead_session_id, status, created_at, updated_at)
     SELECT ?, ?, 'active', ?, ? WHERE NOT EXISTS
       (SELECT 1 FROM orca_teams WHERE lead_session_id = ? AND status = 'active')`,
    [createId(), leadSessionId, now, now, leadSessionId],
  )
}

/**
 * The rows of the workers and the roles of the sessions stay as they are, so hasWorked and
 * listWorkerSessions go on finding them.
 */
export async function endTeam(db: Db, teamId: string, now: number): Promise<void> {
  await db.exec("UPDATE orca_teams SET status = 'ended', completed_at = ?, updated_at = ? WHERE id = ?", [
    now,
    now,
    teamId,
  ])
}

export async function setOrcaRole(db: Db, sessionId: string, role: 'lead' | 'worker' | null): Promise<void> {
  await db.exec('UPDATE sessions SET orca_role = ? WHERE id = ?', [role, sessionId])
}

/** A worker stands in the lists where its lead does. */
export async function readWorkspaceKind(db: Db, sessionId: string): Promise<'project' | 'dialogue'> {
  const session = 'SELECT workspace_kind AS kind FROM sessions WHERE id = ?'
  // An unknown session, or a kind other than 'dialogue', counts as a project.
  return (await db.queryOne<{ kind: string }>(session, [sessionId]))?.kind === 'dialogue' ? 'dialogue' : 'project'
}

/** Whoever has opened a folder lets agents work there. */
export async function isProjectOfUser(db: Db, folder: string): Promise<boolean> {
  // The path is compared as given: '/work/app/' isn't found if '/work/app' is stored.
  return Boolean(await db.queryOne('SELECT 1 FROM recent_workdirs WHERE path = ?', [folder]))
}

/**
 * A row as listWorkers gets it: focused is 0 or 1, times are in milliseconds, and the fields of
 * the session lie flat beside those of the worker.
 */
interface WorkerColumns extends Omit<OrcaWorkerRecord, 'session' | 'focused' | 'idleSince' | 'createdAt' | 'computer'> {
  readonly deviceId: string | null
  readonly computerName: string | null
  readonly focused: number
  readonly idleSince: number | null
  readonly createdAt: number
  readonly title: string | null
  readonly agentKind: string
  readonly workingDir: string | null
  readonly model: string | null
  readonly effort: string | null
}

/** Workers whose session is archived are no workers any more. The latest comes first. */
export async function listWorkers(db: Db, leadSessionId: string): Promise<readonly OrcaWorkerRecord[]> {
  const rows = await db.query<WorkerColumns>(
    `SELECT w.id, w.team_id AS teamId, t.lead_session_id AS leadSessionId, w.session_id AS sessionId, w.status,
       w.worktree_branch AS worktreeBranch, coalesce(w.label, '') AS label, coalesce(w.role, '') AS role, w.focused, w.idle_since AS idleSince,
       w.execution_device_id AS deviceId, json_extract(w.pending_remote_report, '$.computer') AS computerName,
       w.created_at AS createdAt, s.title, s.agent_kind AS agentKind, s.working_dir AS workingDir, s.model, s.effort
     FROM orca_workers w JOIN orca_teams t ON t.id = w.team_id JOIN sessions s ON s.id = w.session_id
     WHERE t.lead_session_id = ? AND t.status = 'active' AND s.status = 'active' ORDER BY w.created_at DESC, w.id`,
    [leadSessionId],
  )
  // The fields named here are converted or moved into `session`; what remains in `columns` goes
  // into the record unchanged, so a new column in the query shows up there too.
  return rows.map(({ focused, idleSince, createdAt, title, agentKind, workingDir, model, effort, ...columns }) => {
    const { deviceId, computerName, ...worker } = columns
    // A worker without a device id runs here and has computer null. For others the name falls back
    // to the first 8 characters of the device id, and isReachable starts as false, since nothing
    // in the query tells of a connection.
    return {
      ...worker,
      computer: deviceId === null ? null : { deviceId, name: computerName ?? deviceId.slice(0, 8), isReachable: false },
      focused: focused === 1,
      idleSince: idleSince === null ? null : new Date(idleSince).toISOString(),
      createdAt: new Date(createdAt).toISOString(),
      session: {
        title: title ?? '',
        agentKind: parseAgentKind(agentKind) ?? 'claude-code',
        workingDir: workingDir ?? '',
        model: model ?? '',
        effort,
      },
    }
  })
}

export async function insertWorker(
  db: Db,
  worker: Pick<OrcaWorkerRecord, 'id' | 'teamId' | 'sessionId' | 'label' | 'role' | 'worktreeBranch'>,
  now: number,
): Promise<void> {
  // A new worker is 'idle' but has no idle_since: it waits for work and isn't asleep. Its session
  // gets no role here; that takes setOrcaRole.
  const { id, teamId, sessionId, label, role, worktreeBranch } = worker
  await db.exec(
    `INSERT INTO orca_workers
       (id, team_id, session_id, status, label, role, worktree_branch, focused, created_at, updated_at)
     VALUES (?, ?, ?, 'idle', ?, ?, ?, 0, ?, ?)`,
    [id, teamId, sessionId, label, role, worktreeBranch, now, now],
  )
}

/** One that was put to sleep in the middle of its work sleeps on when that has ended. */
export async function setWorkerStatus(db: Db, sessionId: string, status: WorkerStatus, now: number): Promise<void> {
  // The CASE has no ELSE, so a status other than 'idle' clears idle_since. With 5000 stored,
  // 'running' sets it to null, while 'idle' leaves 5000. This never puts a worker to sleep that
  // was awake; setWorkerIdle does that.
  await db.exec(
    `UPDATE orca_workers SET status = ?, idle_since = CASE WHEN ? = 'idle' THEN idle_since END, updated_at = ?
     WHERE session_id = ?`,
    [status, status, now, sessionId],
  )
}

/** One of a team at most. */
export async function setWorkerFocus(db: Db, teamId: string, workerId: string, now: number): Promise<void> {
  // One statement for the whole team: the comparison gives 1 for the chosen worker and 0 for the
  // rest, so the old focus falls in the same step. An id from outside the team leaves none
  // focused.
  await db.exec('UPDATE orca_workers SET focused = (id = ?), updated_at = ? WHERE team_id = ?', [workerId, now, teamId])
}

export async function removeWorker(db: Db, sessionId: string): Promise<void> {
  await db.exec('DELETE FROM orca_workers WHERE session_id = ?', [sessionId])
  // The session itself stays, and is an ordinary one again.
  await setOrcaRole(db, sessionId, null)
}

/** Whether the session is a worker, also one of an ended team. */
export async function hasWorked(db: Db, sessionId: string): Promise<boolean> {
  return Boolean(await db.queryOne('SELECT 1 FROM orca_workers WHERE session_id = ?', [sessionId]))
}

/** Also those of an ended team. */
export async function listWorkerSessions(db: Db, teamId: string): Promise<readonly string[]> {
  const active = `SELECT session_id AS id FROM orca_workers JOIN sessions ON sessions.id = session_id
    WHERE team_id = ? AND sessions.status = 'active'`
  return (await db.query<{ id: string }>(active, [teamId])).map(({ id }) => id)
}

export async function readLabel(
  db: Db,
  sessionId: string,
): Promise<Pick<OrcaWorkerRecord, 'label' | 'worktreeBranch'>> {
  // Asks neither for the team nor for the state of the session, so that a report can still name a
  // worker archived meanwhile. Without a row the label is empty and the branch null.
  const worker = 'SELECT label, worktree_branch AS worktreeBranch FROM orca_workers WHERE session_id = ?'
  const row = await db.queryOne<{ label: string | null; worktreeBranch: string | null }>(worker, [sessionId])
  return { label: row?.label ?? '', worktreeBranch: row?.worktreeBranch ?? null }
}

/**
 * Sets idle_since, by which others tell a sleeping worker from one that merely waits. It goes by
 * the worker's id, not by its session as setWorkerStatus does.
 */
export async function setWorkerIdle(db: Db, workerId: string, now: number): Promise<void> {
  await db.exec("UPDATE orca_workers SET status = 'idle', idle_since = ?, updated_at = ? WHERE id = ?", [
    now,
    now,
    workerId,
  ])
}

export async function hasMessage(db: Db, sessionId: string, clientId: string): Promise<boolean> {
  // Lets a sender repeat itself without doubling a message: a report carries an id such as
  // 'report-done-' with the id of its input, and is skipped if the lead's session has that
  // already.
  const message = 'SELECT 1 FROM messages WHERE session_id = ? AND client_id = ?'
  return Boolean(await db.queryOne(message, [sessionId, clientId]))
}

/** Whether the user has stopped the last turn of a session. */
export async function wasStopped(db: Db, sessionId: string): Promise<boolean> {
  // The last turn is found by the latest message with a turnCompleted mark, be it true or false;
  // rowid decides between equal times. JSON true comes out as 1, hence the comparison. A session
  // with no ended turn gives false.
  const last = `SELECT json_extract(agent_meta, '$.turnStopped') AS stopped FROM messages
    WHERE session_id = ? AND json_extract(agent_meta, '$.turnCompleted') IS NOT NULL
    ORDER BY created_at DESC, rowid DESC LIMIT 1`
  return (await db.queryOne<{ stopped: number | null }>(last, [sessionId]))?.stopped === 1
}

/** The last turn of a worker, as it ended. */
export interface UnreportedEnd extends Pick<TurnOutcome, 'kind'> {
  readonly sessionId: string
  /** The message with which the turn began. */
  readonly inputId: string
}

/** Workers that count as running although their last turn has come to its end, other than by the end of the app. */
export async function listUnreported(db: Db): Promise<readonly UnreportedEnd[]> {
  // `input` is the last user message that was neither rewound nor steered into a running turn; IS
  // NOT also lets through messages without a delivery mark. The turn must have ended after both
  // its start and this input: with input 90 and start 100, an end at 150 counts, but a start at
  // 200 means that a newer turn is open. A turn with an 'interrupted-' message for its start was
  // cut off and is left out.
  const rows = await db.query<Omit<UnreportedEnd, 'kind'> & { readonly marks: string | null }>(
    `SELECT s.id AS sessionId, input.client_id AS inputId,
       (SELECT agent_meta FROM messages WHERE session_id = s.id AND created_at >= input.created_at
          AND json_extract(agent_meta, '$.turnCompleted') IS NOT NULL ORDER BY created_at DESC, rowid DESC LIMIT 1) AS marks
     FROM orca_workers w JOIN orca_teams t ON t.id = w.team_id JOIN sessions s ON s.id = w.session_id
     JOIN messages input ON input.id = (SELECT id FROM messages WHERE session_id = s.id AND role = 'user'
       AND rewind_at IS NULL AND json_extract(agent_meta, '$.delivery') IS NOT 'steer'
       ORDER BY created_at DESC, rowid DESC LIMIT 1)
     WHERE t.status = 'active' AND w.status = 'running'
       AND s.last_turn_ended_at >= max(s.active_turn_started_at, input.created_at)
       AND NOT EXISTS (SELECT 1 FROM messages WHERE session_id = s.id AND created_at >= input.created_at
         AND client_id = 'interrupted-' || s.active_turn_started_at)`,
  )
  return rows.map(({ marks, ...end }) => {
    // The stop is looked at first, so a turn marked both stopped and completed is 'cancelled'.
    // Without marks, or with turnCompleted false, it is an 'error'.
    const { turnCompleted, turnStopped } = parseJsonRecord(marks ?? undefined) ?? {}
    return { ...end, kind: turnStopped === true ? 'cancelled' : turnCompleted === true ? 'done' : 'error' }
  })
}

/**
 * Whether the lead has said anything since the worker last began with something new: then it waits for an answer. A turn
 * that goes on after an interruption is nothing new, and what has followed the turn of this input doesn't count.
 */
export async function isAwaited(
  db: Db,
  workerSessionId: string,
  leadSessionId: string,
  inputId: string | null,
): Promise<boolean> {
  const asked = await db.queryOne(
    `WITH said AS (SELECT client_id, created_at, agent_meta AS meta FROM messages WHERE session_id = ? AND role = 'user')
     SELECT 1 FROM said WHERE json_extract(meta, '$.origin.senderSessionId') IN
       (?, (SELECT json_extract(orca_remote_lead, '$.leadSessionId') FROM sessions WHERE id = ?)) AND created_at >=
       (SELECT max(created_at) FROM said WHERE json_extract(meta, '$.autoResume') IS NOT 1
          AND json_extract(meta, '$.delivery') IS NOT 'steer'
          AND created_at <= coalesce((SELECT created_at FROM said WHERE client_id = ?), created_at)) LIMIT 1`,
    [workerSessionId, leadSessionId, leadSessionId, inputId],
  )
  // With no fresh start the max is null, the comparison matches nothing, and the answer is false.
  return Boolean(asked)
}

import type { SpendingSum } from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { RUN_REASONS } from '@marnu/maker-shared/scheduleRunReasons'
import type { ScheduleInput, ScheduleRecord, ScheduleRunRecord, ScheduleStatus } from '@marnu/maker-shared/schedules'
import type { OwnerWork } from '../foundation/ownerWork'
import { type Row, toSchedule, valuesOf } from './scheduleRows'

/** Nobody can open a deleted session. */
const RUN_COLUMNS = `id, schedule_id AS scheduleId,
  (SELECT id FROM sessions WHERE id = session_id AND status <> 'deleted') AS sessionId, fired_at AS firedAt, finished_at AS finishedAt,
  status, error_msg AS errorMsg, result_text AS resultText`

/**
 * One whose project doesn't name it just now, on another branch perhaps. It is nowhere to be seen and never runs, and it is
 * what it was when it comes back.
 */
const AWAY = 'away'
const KEPT_AWAY_MS = 90 * 24 * 60 * 60_000

const DEFAULT_RUNS = 50
/** One that runs each minute has half a million a year. */
const KEPT_RUNS = 500
const DAY_MS = 24 * 60 * 60_000

/** Schedules and their runs. Each is one row, changed by single statements. */
export class ScheduleStore {
  readonly #captureOwner: () => OwnerWork

  constructor(captureOwner: () => OwnerWork) {
    this.#captureOwner = captureOwner
  }

  get #db() {
    return this.#captureOwner().db
  }

  async list(): Promise<readonly ScheduleRecord[]> {
    const present = `SELECT * FROM schedules WHERE kind <> '${AWAY}' ORDER BY created_at`
    return (await this.#db.query<Row>(present)).map(toSchedule)
  }

  /** Those that projects bring along, or did until lately. */
  async listOfProjects(): Promise<readonly (ScheduleRecord & { readonly isAway: boolean })[]> {
    const all = `SELECT * FROM schedules WHERE source = 'project' ORDER BY created_at`
    return (await this.#db.query<Row>(all)).map((row) => ({ ...toSchedule(row), isAway: row.kind === AWAY }))
  }

  async setAway(id: string, isAway: boolean, now: number): Promise<void> {
    const values = [isAway ? AWAY : 'cron', now, id]
    await this.#db.exec('UPDATE schedules SET kind = ?, next_fire_at = NULL, updated_at = ? WHERE id = ?', values)
  }

  /** Nobody expects them back. */
  async forgetAway(now: number): Promise<void> {
    const old = `SELECT id FROM schedules WHERE kind = '${AWAY}' AND updated_at < ?`
    await this.#db.exec(`DELETE FROM schedule_runs WHERE schedule_id IN (${old})`, [now - KEPT_AWAY_MS])
    await this.#db.exec(`DELETE FROM schedules WHERE id IN (${old})`, [now - KEPT_AWAY_MS])
  }

  async listDue(now: number): Promise<readonly ScheduleRecord[]> {
    const due = `SELECT * FROM schedules WHERE status = 'active' AND kind <> '${AWAY}'
      AND next_fire_at <= ? ORDER BY next_fire_at`
    return (await this.#db.query<Row>(due, [now])).map(toSchedule)
  }

  async nextFireAt(): Promise<number | null> {
    const row = await this.#db.queryOne<{ next: number | null }>(
      `SELECT min(next_fire_at) AS next FROM schedules WHERE status = 'active' AND kind <> '${AWAY}'`,
    )
    return row?.next ?? null
  }

  async get(id: string): Promise<ScheduleRecord | null> {
    const row = await this.#db.queryOne<Row>(`SELECT * FROM schedules WHERE id = ?`, [id])
    return row ? toSchedule(row) : null
  }

  /** One that a project brings along waits until the user lets it go on. */
  async insert(
    id: string,
    schedule: ScheduleInput,
    nextFireAt: number | null,
    now: number,
    projectConfigId: string | null = null,
  ): Promise<void> {
    const values = {
      id,
      ...valuesOf(schedule),
      source: projectConfigId && 'project',
      project_config_id: projectConfigId,
      status: projectConfigId ? 'paused' : 'active',
      next_fire_at: nextFireAt,
      created_at: now,
      updated_at: now,
    }
    const names = Object.keys(values)
    await this.#db.exec(
      `INSERT INTO schedules (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
      Object.values(values),
    )
  }

  async update(id: string, schedule: ScheduleInput, now: number, status?: ScheduleStatus): Promise<void> {
    const { pre_run_hook: hook, ...others } = valuesOf(schedule)
    const values = { ...others, ...(status && { status }), updated_at: now }
    const set = Object.keys(values).map((name) => `${name} = ?`)
    // The same command stands for the scripts that the user has agreed to, another one for none yet.
    const sameHook = `CASE WHEN json_extract(pre_run_hook, '$.command') = json_extract(?, '$.command')
      THEN json_patch(?, json_object('scripts', json_extract(pre_run_hook, '$.scripts'))) ELSE ? END`
    await this.#db.exec(`UPDATE schedules SET ${set.join(', ')}, pre_run_hook = ${sameHook} WHERE id = ?`, [
      ...Object.values(values),
      ...[hook, hook, hook],
      id,
    ])
  }

  /** A mark of the scripts that its check named when the user let it run. */
  async noteSeenScripts(id: string, mark: string): Promise<void> {
    await this.#db.exec("UPDATE schedules SET pre_run_hook = json_set(pre_run_hook, '$.scripts', ?) WHERE id = ?", [
      mark,
      id,
    ])
  }

  async readSeenScripts(id: string): Promise<string | null> {
    const seen = "SELECT json_extract(pre_run_hook, '$.scripts') AS mark FROM schedules WHERE id = ?"
    return (await this.#db.queryOne<{ mark: string | null }>(seen, [id]))?.mark ?? null
  }

  async setStatus(id: string, status: ScheduleStatus, nextFireAt: number | null, now: number): Promise<void> {
    const values = [status, nextFireAt, now, id]
    await this.#db.exec('UPDATE schedules SET status = ?, next_fire_at = ?, updated_at = ? WHERE id = ?', values)
  }

  /** False: it was changed, or deleted, meanwhile. */
  async resume(
    { id, updatedAt }: Pick<ScheduleRecord, 'id' | 'updatedAt'>,
    nextFireAt: number | null,
    now: number,
  ): Promise<boolean> {
    const { changes } = await this.#db.exec(
      "UPDATE schedules SET status = 'active', next_fire_at = ?, updated_at = ? WHERE id = ? AND updated_at = ?",
      [nextFireAt, now, id, updatedAt],
    )
    return changes > 0
  }

  /** Null: it belongs to the user alone. */
  async setProjectConfigId(id: string, projectConfigId: string | null): Promise<void> {
    await this.#db.exec('UPDATE schedules SET source = ?, project_config_id = ? WHERE id = ?', [
      projectConfigId && 'project',
      projectConfigId,
      id,
    ])
  }

  async setTargetSession(id: string, sessionId: string | null): Promise<void> {
    await this.#db.exec('UPDATE schedules SET target_session_id = ? WHERE id = ?', [sessionId, id])
  }

  /** Takes a run that is due. False: it was taken, paused or set to another time meanwhile. */
  async claimDueFire(id: string, expected: number, now: number): Promise<boolean> {
    const { changes } = await this.#db.exec(
      `UPDATE schedules SET next_fire_at = NULL, last_fired_at = ? WHERE id = ? AND status = 'active' AND next_fire_at = ?`,
      [now, id, expected],
    )
    return changes > 0
  }

  /**
   * Active ones that would not run again, or much too late: something went wrong between a run and the plan for the next
   * one, or the computer's clock was ahead when that was made.
   */
  async listUnplanned(now: number): Promise<readonly ScheduleRecord[]> {
    const lost = `SELECT * FROM schedules WHERE status = 'active' AND kind <> '${AWAY}' AND manual = 0
      AND (next_fire_at IS NULL OR next_fire_at > ? + interval_ms
        OR (next_fire_at > ? AND max(updated_at, coalesce(last_fired_at, 0)) > ?))`
    return (await this.#db.query<Row>(lost, [now, now, now + DAY_MS])).map(toSchedule)
  }

  /** Plans an active one anew, whatever was planned. */
  async replan(id: string, nextFireAt: number | null, now: number): Promise<void> {
    await this.#db.exec(
      `UPDATE schedules SET next_fire_at = ?, updated_at = ?, last_fired_at = min(last_fired_at, ?)
       WHERE id = ? AND status = 'active'`,
      [nextFireAt, now, now, id],
    )
  }

  /** Sets the next run of one that has just run. One that was changed meanwhile counts as unplanned. */
  async planNext(
    { id, updatedAt }: Pick<ScheduleRecord, 'id' | 'updatedAt'>,
    nextFireAt: number | null,
    isOver: boolean,
  ): Promise<void> {
    await this.#db.exec(
      `UPDATE schedules SET next_fire_at = ?, status = CASE WHEN ? THEN 'expired' ELSE status END
       WHERE id = ? AND status = 'active' AND next_fire_at IS NULL AND updated_at = ?`,
      [nextFireAt, Number(isOver), id, updatedAt],
    )
  }

  async delete(id: string): Promise<void> {
    await this.#db.exec('DELETE FROM schedules WHERE id = ?', [id])
  }

  async deleteRuns(id: string): Promise<void> {
    await this.#db.exec('DELETE FROM schedule_runs WHERE schedule_id = ?', [id])
  }

  async insertRun(run: Pick<ScheduleRunRecord, 'id' | 'scheduleId' | 'firedAt'>): Promise<void> {
    const values = [run.id, run.scheduleId, run.firedAt]
    await this.#db.exec(
      `INSERT INTO schedule_runs (id, schedule_id, fired_at, status) VALUES (?, ?, ?, 'running')`,
      values,
    )
    await this.#db.exec(
      `DELETE FROM schedule_runs WHERE schedule_id = ? AND id NOT IN
         (SELECT id FROM schedule_runs WHERE schedule_id = ? ORDER BY fired_at DESC, id DESC LIMIT ?)`,
      [run.scheduleId, run.scheduleId, KEPT_RUNS],
    )
  }

  async bindRun(runId: string, sessionId: string): Promise<void> {
    await this.#db.exec('UPDATE schedule_runs SET session_id = ? WHERE id = ?', [sessionId, runId])
  }

  async finishRun(runId: string, end: RunEnd, now: number): Promise<void> {
    const { status, errorMsg = null, resultText = null } = end
    await this.#db.exec(
      'UPDATE schedule_runs SET status = ?, error_msg = ?, result_text = ?, finished_at = ? WHERE id = ?',
      [status, errorMsg, resultText, now, runId],
    )
  }

  async listRuns(id: string, limit = DEFAULT_RUNS): Promise<readonly ScheduleRunRecord[]> {
    const latest = `SELECT ${RUN_COLUMNS} FROM schedule_runs WHERE schedule_id = ? ORDER BY fired_at DESC, id DESC LIMIT ?`
    const runs = await this.#db.query<Omit<ScheduleRunRecord, 'spending'>>(latest, [
      id,
      limit > 0 ? limit : DEFAULT_RUNS,
    ])
    // A session may have worked for others before and after.
    const sums = await this.#db.query<SpendingSum & { readonly runId: string }>(
      `SELECT run.id AS runId, sum(input_tokens) AS inputTokens, sum(output_tokens) AS outputTokens,
         sum(cache_read_tokens) AS cacheReadTokens, sum(cache_create_tokens) AS cacheCreateTokens,
         coalesce(sum(spending.cost_amount), 0) AS amount, spending.cost_currency AS currency, cost_basis AS basis
       FROM schedule_runs run JOIN spending ON spending.session_id = run.session_id AND used_at >= fired_at
         AND (finished_at IS NULL OR used_at <= finished_at)
       WHERE run.id IN (SELECT value FROM json_each(?)) GROUP BY run.id, spending.cost_currency, cost_basis`,
      [JSON.stringify(runs.map((run) => run.id))],
    )
    const spending = groupBy(sums, ({ runId }) => runId)
    return runs.map((run) => ({ ...run, spending: spending.get(run.id) ?? [] }))
  }

  /** Whether the last failure is one of several with the same text, and nothing went well since the first of them. */
  async hasUnrecoveredMatchingFailure(id: string, errorMsg: string | null): Promise<boolean> {
    const same = await this.#db.query(
      `SELECT 1 FROM schedule_runs AS failed WHERE schedule_id = ? AND error_msg = ? AND status = 'failed'
         AND NOT EXISTS (SELECT 1 FROM schedule_runs AS recovered
           WHERE recovered.schedule_id = failed.schedule_id
             AND (recovered.fired_at, recovered.id) > (failed.fired_at, failed.id)
             AND (status = 'success' OR (status = 'skipped' AND failed.error_msg LIKE 'pre-run hook%')))
       LIMIT 2`,
      [id, errorMsg],
    )
    return same.length > 1
  }

  /** The schedule whose run works in this session now. */
  async findRunningIn(sessionId: string): Promise<ScheduleRecord | null> {
    const running = `SELECT * FROM schedules
      WHERE id IN (SELECT schedule_id FROM schedule_runs WHERE session_id = ? AND status = 'running')`
    const row = await this.#db.queryOne<Row>(running, [sessionId])
    return row ? toSchedule(row) : null
  }

  /** What became of the last run in this session, other than this one. */
  async lastEndIn(sessionId: string, runId: string): Promise<ScheduleRunRecord['status'] | undefined> {
    const last = 'SELECT status FROM schedule_runs WHERE session_id = ? AND id <> ? ORDER BY fired_at DESC LIMIT 1'
    return (await this.#db.queryOne<Pick<ScheduleRunRecord, 'status'>>(last, [sessionId, runId]))?.status
  }

  /** Sessions that its runs have made, the latest first, without those that anybody else has had a use for. */
  listOwnSessions(id: string): Promise<readonly { readonly id: string; readonly workingDir: string }[]> {
    return this.#db.query(
      `SELECT id, coalesce(working_dir, '') AS workingDir FROM sessions
       WHERE id IN (SELECT session_id FROM schedule_runs WHERE schedule_id = ?) AND status = 'active'
         AND source = 'scheduler' AND pinned_at IS NULL
         AND id NOT IN (SELECT target_session_id FROM schedules WHERE target_session_id IS NOT NULL)
         AND NOT EXISTS (SELECT 1 FROM messages WHERE session_id = sessions.id AND role = 'user'
           AND json_extract(agent_meta, '$.origin.kind') IS NOT 'scheduler'
           AND json_extract(agent_meta, '$.autoResume') IS NOT 1)
       ORDER BY created_at DESC`,
      [id],
    )
  }

  /** Where its checks and scripts work. The user may have chosen a session for all runs: then it is the folder of that. */
  async workingDirOf(schedule: ScheduleInput): Promise<string | null> {
    const { executionMode, targetSessionId, persistentSession, workingDir } = schedule
    if (executionMode === 'script' || persistentSession || !targetSessionId) return workingDir
    const session = "SELECT working_dir AS folder FROM sessions WHERE id = ? AND status = 'active'"
    return (await this.#db.queryOne<{ folder: string | null }>(session, [targetSessionId]))?.folder || workingDir
  }

  async isSessionActive(sessionId: string): Promise<boolean> {
    const active = "SELECT 1 FROM sessions WHERE id = ? AND status = 'active'"
    return Boolean(await this.#db.queryOne(active, [sessionId]))
  }

  /** What ran when the app ended runs no more. What was only about to begin is due still. */
  async interruptRuns(now: number): Promise<void> {
    await this.#db.exec(
      `UPDATE schedules SET next_fire_at = last_fired_at WHERE status = 'active' AND next_fire_at IS NULL
         AND NOT EXISTS (SELECT 1 FROM schedule_runs WHERE schedule_id = schedules.id AND fired_at >= last_fired_at)`,
    )
    await this.#db.exec(
      "UPDATE schedule_runs SET status = 'interrupted', finished_at = ?, error_msg = ? WHERE status = 'running'",
      [now, RUN_REASONS.appEnded],
    )
  }
}

export interface RunEnd {
  readonly status: Exclude<ScheduleRunRecord['status'], 'running'>
  readonly errorMsg?: string | null
  readonly resultText?: string | null
  /** It can't run any more until the user changes something. */
  readonly isLast?: boolean
}

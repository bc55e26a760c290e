/*
 * Finds tables and columns that the database lacks compared with the declared schema, and adds
 * those that can be added. Planning only reads: it yields a list of actions and a list of findings
 * that no action can mend. Applying runs the actions in order and turns failures into further
 * findings. The start-up path puts a backup between the two, so the plan can be slightly older
 * than the database it is applied to. The full-text index of the messages is checked apart,
 * because having its tables is not enough for it to work.
 */
import type { Database } from 'better-sqlite3'
import { errorCode, errorText } from '../foundation/errorCode'
import { isDamageCode, type Report } from './databaseFiles'
import { hasTable } from './dbConnection'
import { repairMessagesFtsRows } from './messageIndexRepair'
import { type DeclaredTable, describeTable, SCHEMA_TABLES } from './schema'

interface RepairAction {
  readonly table: string
  readonly kind: 'add-column' | 'create-table' | 'repair-messages-fts-rows'
  /**
   * Executed as it stands, except for the index repair, where it is only a label for the log and
   * the report.
   */
  readonly ddl: string
  /**
   * Chosen while planning, so that applying can report a failure without knowing the kind of
   * action.
   */
  readonly failureKind: ResidualFinding['kind']
  readonly failureDetail: string
}

/** What can't be added safely. */
interface ResidualFinding {
  readonly table: string
  readonly kind: 'missing-not-null-column' | 'unknown' | 'missing-table-fatal'
  readonly detail: string
}

export interface RepairPlan {
  readonly actions: readonly RepairAction[]
  readonly residual: readonly ResidualFinding[]
}

export interface RepairReport {
  /**
   * The ddl of each action that ran without an error.
   */
  readonly repaired: readonly string[]
  readonly residual: readonly ResidualFinding[]
}

/** Compares the database with the schema of this build. */
export function planSchemaDriftRepair(
  connection: Database,
  report: Report,
  tables: readonly DeclaredTable[] = SCHEMA_TABLES.map(describeTable),
): RepairPlan {
  // Shared with planColumnRepairs, which pushes its findings here and returns only actions.
  const residual: ResidualFinding[] = []
  const actions = tables.flatMap((table) =>
    hasTable(connection, table.name)
      ? planColumnRepairs(connection, table, residual, report)
      : [planMissingTableRepair(table)],
  )
  // Added last, so the rebuild runs after the general repair has created or completed its tables.
  if (isMessageIndexBroken(connection)) {
    actions.push({
      table: 'messages_fts_rows',
      kind: 'repair-messages-fts-rows',
      ddl: 'rebuild messages_fts',
      failureKind: 'unknown',
      failureDetail: 'repair of the message index failed',
    })
  }
  return { actions, residual }
}

function planColumnRepairs(
  connection: Database,
  table: DeclaredTable,
  residual: ResidualFinding[],
  report: Report,
): RepairAction[] {
  const present = new Set(connection.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table.name))
  const missing = table.columns.filter((column) => !present.has(column.name))
  return missing.flatMap((column): RepairAction[] => {
    // Rows that already exist would have no value for such a column, so it is reported and left
    // out while the table's other columns are still added.
    if (column.notNull && column.defaultLiteral === null) {
      const detail = `${table.name}.${column.name} (${column.type}, NOT NULL, no default)`
      residual.push({ table: table.name, kind: 'missing-not-null-column', detail })
      report('warn', {
        event: 'schema-drift-repair.skip-not-null-no-default',
        table: table.name,
        column: column.name,
      })
      return []
    }
    // For a column x of table t, integer, NOT NULL with default 0, this gives ALTER TABLE `t` ADD
    // COLUMN `x` integer DEFAULT 0 NOT NULL.
    const ddl =
      `ALTER TABLE \`${table.name}\` ADD COLUMN \`${column.name}\` ${column.type}` +
      (column.defaultLiteral === null ? '' : ` DEFAULT ${column.defaultLiteral}`) +
      (column.notNull ? ' NOT NULL' : '')
    const failureDetail = `add column ${column.name} failed`
    return [{ table: table.name, kind: 'add-column', ddl, failureKind: 'unknown', failureDetail }]
  })
}

/**
 * Writes columns, defaults and the primary key, and nothing else of the declaration. A single key
 * is marked on its column; a key of several, such as a and b, becomes a PRIMARY KEY (`a`, `b`)
 * line at the end, since SQLite allows only one column to carry the mark.
 */
function planMissingTableRepair(table: DeclaredTable): RepairAction {
  const [onlyKey, ...moreKeys] = table.primaryKey
  const lines = table.columns.map((column) => {
    const isKey = moreKeys.length === 0 && column.name === onlyKey
    return (
      `\`${column.name}\` ${column.type}` +
      (isKey ? ' PRIMARY KEY' : column.notNull ? ' NOT NULL' : '') +
      (column.defaultLiteral === null ? '' : ` DEFAULT ${column.defaultLiteral}`)
    )
  })
  if (moreKeys.length) lines.push(`PRIMARY KEY (${table.primaryKey.map((name) => `\`${name}\``).join(', ')})`)
  return {
    table: table.name,
    kind: 'create-table',
    ddl: `CREATE TABLE IF NOT EXISTS \`${table.name}\` (\n${lines.map((line) => `  ${line}`).join(',\n')}\n)`,
    failureKind: 'missing-table-fatal',
    failureDetail: 'create table failed',
  }
}

/** An action that fails becomes a finding; the others still run. */
export function applySchemaDriftRepair(connection: Database, plan: RepairPlan, report: Report): RepairReport {
  const repaired: string[] = []
  // A copy, so that failures are not written into the caller's plan.
  const residual = [...plan.residual]
  for (const { table, kind, ddl, failureKind, failureDetail } of plan.actions) {
    // The table existed when the plan was made but may have gone since; the column is then skipped
    // without a finding.
    if (kind === 'add-column' && !hasTable(connection, table)) continue
    try {
      // There is no transaction around the loop: what earlier actions changed stays when a later
      // one fails.
      if (kind === 'repair-messages-fts-rows') repairMessagesFtsRows(connection)
      else connection.exec(ddl)
      repaired.push(ddl)
    } catch (error) {
      report('error', { event: 'schema-drift-repair.action-failed', table, kind, ddl, error: errorText(error) })
      residual.push({ table, kind: failureKind, detail: `${failureDetail}: ${errorText(error)}` })
    }
  }
  const counts = { repairedCount: repaired.length, residualCount: residual.length }
  if (repaired.length) report('warn', { event: 'schema-drift-repair.applied', ...counts, repaired })
  else report('info', { event: 'schema-drift-repair.no-op', residualCount: residual.length })
  return { repaired, residual }
}

/**
 * "applied" says that the actions were tried, not that they all worked; failures are in the
 * report's residual. After "backup-failed" the database is unchanged and there is no report.
 */
export type RepairOutcome =
  | { readonly outcome: 'no-op'; readonly plan: RepairPlan; readonly report: RepairReport }
  | { readonly outcome: 'backup-failed'; readonly plan: RepairPlan }
  | { readonly outcome: 'applied'; readonly plan: RepairPlan; readonly report: RepairReport }

/** Nothing is changed without a backup. The database may well work without the repair. */
export async function repairSchemaDriftWithBackup(
  connection: Database,
  plan: RepairPlan,
  backup: () => Promise<unknown>,
  report: Report,
): Promise<RepairOutcome> {
  // With nothing to do no backup is made. Applying the empty plan still logs the outcome and
  // passes on the findings.
  if (!plan.actions.length) return { outcome: 'no-op', plan, report: applySchemaDriftRepair(connection, plan, report) }
  try {
    await backup()
  } catch (error) {
    // What the backup has met needs more than this repair.
    if (isDamageCode(errorCode(error))) throw error
    report('error', { event: 'schema-drift-repair.backup-failed', error: errorText(error) })
    return { outcome: 'backup-failed', plan }
  }
  return { outcome: 'applied', plan, report: applySchemaDriftRepair(connection, plan, report) }
}

/** Cheap enough for every start: the tables, the stored trigger and the key that the triggers rely on. */
function isMessageIndexBroken(connection: Database): boolean {
  // Without messages there is nothing to index yet. If this plan creates the table, a later one
  // checks its index.
  if (!hasTable(connection, 'messages')) return false
  if (!hasTable(connection, 'messages_fts') || !hasTable(connection, 'messages_fts_rows')) return true
  // Temporary triggers are not listed in main.sqlite_master, so only one that is stored in the
  // database file counts.
  const stored = connection
    .prepare("SELECT 1 FROM main.sqlite_master WHERE type = 'trigger' AND name = 'messages_fts_delete'")
    .get()
  return !stored || !hasUniqueMessageIds(connection)
}

/** A table that the general repair created has no unique key, and the triggers would then index messages twice. */
function hasUniqueMessageIds(connection: Database): boolean {
  return (
    connection
      .prepare(`SELECT 1 FROM pragma_index_list('messages_fts_rows') AS list
        JOIN pragma_index_info(list.name) AS info WHERE list."unique" = 1 AND info.name = 'message_id'`)
      .get() !== undefined
  )
}

/*
 * Keeps the stored record of a subagent run up to date. One transaction writes the run's row, adds
 * its aliases to their own table, and puts the prompt into the message of the tool call that
 * started it. The same run may be stored again and again: its id decides between insert and
 * update.
 */
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import {
  type Args,
  asRecord,
  expectArray,
  expectEnum,
  expectId,
  expectString,
  expectTimestamp,
  nullableString,
} from './transactionArguments'

export const SUBAGENT_RUN_TRANSACTIONS = {
  'subagentRun.store': storeRun,
} satisfies NamedTransactions

interface RunToStore {
  readonly id: string
  readonly sessionId: string
  readonly provider: AgentKind
  readonly logicalAgentId: string
  readonly parentToolUseId: string | null
  readonly aliases: readonly string[]
  readonly providerRunIds: string
  readonly taskType: string | null
  readonly capabilities: string
  readonly activity: string
  readonly startedAt: number
  readonly updatedAt: number
  readonly prompt: string | null
}

/** Writes a run as it is now, with all names that it is found by. Answers whether it is the session's first one. */
function storeRun(connection: Database, args: RunToStore): { readonly firstForSession: boolean } {
  const run = readRun(asRecord(args, 'subagentRun.store args'))
  // An array cannot be bound, so the aliases go into the row as JSON text under aliasList. The
  // prompt has no column in this table.
  const { aliases, prompt, ...columns } = run
  return atomically(connection, () => {
    // Leaving out the run's own id makes the answer independent of the insert below. The statement
    // is only prepared here and runs at the end; pluck has it give the bare number.
    const count = connection.prepare('SELECT count(*) FROM subagent_runs WHERE session_id = ? AND id <> ?').pluck()
    // On a repeated store, session, provider, logical agent and start time stay as first written;
    // the other columns take the new values.
    connection
      .prepare(
        `INSERT INTO subagent_runs (id, session_id, provider, logical_agent_id, parent_tool_use_id, aliases,
           provider_run_ids, task_type, capabilities, activity, started_at, updated_at)
         VALUES (@id, @sessionId, @provider, @logicalAgentId, @parentToolUseId, @aliasList, @providerRunIds, @taskType,
           @capabilities, @activity, @startedAt, @updatedAt)
         ON CONFLICT (id) DO UPDATE SET parent_tool_use_id = excluded.parent_tool_use_id, aliases = excluded.aliases,
           provider_run_ids = excluded.provider_run_ids, task_type = excluded.task_type,
           capabilities = excluded.capabilities, activity = excluded.activity, updated_at = excluded.updated_at`,
      )
      .run({ ...columns, aliasList: JSON.stringify(aliases) })
    // Names are only added. An alias missing from a later call leaves the JSON list of the run,
    // but its row here remains. One that is known already is passed over.
    const addAlias = connection.prepare(
      `INSERT INTO subagent_run_aliases (run_id, alias, session_id, provider)
       VALUES (@id, @alias, @sessionId, @provider) ON CONFLICT DO NOTHING`,
    )
    const { id, sessionId, provider, parentToolUseId } = run
    for (const alias of aliases) addAlias.run({ id, alias, sessionId, provider })
    // Other keys survive: '{"a":1}' becomes '{"a":1,"taskPrompt":"…"}', while NULL or broken JSON
    // starts from '{}'. Without a parent tool use the comparison with NULL matches no message.
    if (prompt) {
      connection
        .prepare(
          `UPDATE messages SET agent_meta = json_set(iif(json_valid(agent_meta), agent_meta, '{}'), '$.taskPrompt', ?)
           WHERE session_id = ? AND tool_use_id = ? AND role = 'tool_use'`,
        )
        .run(prompt, sessionId, parentToolUseId)
    }
    // Storing the only run of a session again still counts 0 others and answers true; a second run
    // counts 1 and answers false.
    return { firstForSession: count.get(sessionId, id) === 0 }
  })
}

function readRun(given: Args) {
  return {
    id: expectId(given.id, 'id'),
    sessionId: expectId(given.sessionId, 'sessionId'),
    provider: expectEnum(given.provider, AGENT_KINDS, 'provider'),
    logicalAgentId: expectId(given.logicalAgentId, 'logicalAgentId'),
    parentToolUseId: nullableString(given.parentToolUseId, 'parentToolUseId'),
    aliases: expectArray(given.aliases, 'aliases').map((alias, index) => expectId(alias, `aliases[${index}]`)),
    providerRunIds: expectString(given.providerRunIds, 'providerRunIds'),
    taskType: nullableString(given.taskType, 'taskType'),
    capabilities: expectString(given.capabilities, 'capabilities'),
    activity: expectString(given.activity, 'activity'),
    startedAt: expectTimestamp(given.startedAt, 'startedAt'),
    updatedAt: expectTimestamp(given.updatedAt, 'updatedAt'),
    prompt: nullableString(given.prompt, 'prompt'),
  }
}

import type { Database } from 'better-sqlite3'
import { atomically } from './atomically'
import type { NamedTransactions } from './namedTransaction'
import { asRecord, expectArray, expectId } from './transactionArguments'

export const SPENDING_TRANSACTIONS = {
  'spending.note': noteSpending,
} satisfies NamedTransactions

interface UsedAtOnce {
  readonly useId: string
  /** The turn may use more yet. */
  readonly isSoFar: boolean
  readonly rows: readonly UseRow[]
}

interface UseRow {
  readonly day: string
  readonly usedAt: number
  readonly sessionId: string | null
  readonly agentKind: string | null
  readonly providerId: string | null
  readonly model: string | null
  readonly inputTokens: number
  readonly outputTokens: number
  readonly cacheReadTokens: number
  readonly cacheCreateTokens: number
  readonly costAmount: number | null
  readonly costCurrency: string | null
  readonly costBasis: string | null
  readonly usedFor: string | null
}

/**
 * Writes what was used at one time. What is known already stays as it is, so it may be told again. What a turn has used so
 * far gives way to whatever is told later.
 */
function noteSpending(connection: Database, given: UsedAtOnce): void {
  const args = asRecord(given, 'spending.note args')
  const useId = expectId(args.useId, 'useId')
  const rows = expectArray(args.rows, 'rows').map((row, index) => asRecord(row, `rows[${index}]`))
  const soFarId = `${useId}:so-far`
  atomically(connection, () => {
    if (connection.prepare('SELECT 1 FROM spending WHERE use_id = ?').get(useId)) return
    connection.prepare('DELETE FROM spending WHERE use_id = ?').run(soFarId)
    const insert = connection.prepare(
      `INSERT INTO spending (use_id, part, day, used_at, session_id, agent_kind, provider_id, model, input_tokens,
         output_tokens, cache_read_tokens, cache_create_tokens, cost_amount, cost_currency, cost_basis, used_for)
       VALUES (@useId, @part, @day, @usedAt, @sessionId, @agentKind, @providerId, @model, @inputTokens, @outputTokens,
         @cacheReadTokens, @cacheCreateTokens, @costAmount, @costCurrency, @costBasis, @usedFor)`,
    )
    for (const [part, row] of rows.entries()) insert.run({ ...row, useId: args.isSoFar ? soFarId : useId, part })
  })
}

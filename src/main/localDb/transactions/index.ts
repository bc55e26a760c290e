import type { Database } from 'better-sqlite3'
import { EMBEDDING_TRANSACTIONS } from './embeddings'
import { EMPTIED_SESSION_TRANSACTIONS } from './emptiedSessions'
import { MESSAGE_TRANSACTIONS } from './messages'
import type { NamedTransactions } from './namedTransaction'
import { SESSION_TRANSACTIONS } from './sessions'
import { SPENDING_TRANSACTIONS } from './spending'
import { SUBAGENT_RUN_TRANSACTIONS } from './subagentRuns'
import { TOOL_RESULT_TRANSACTIONS } from './toolResults'
import { CodedError } from './transactionErrors'
import { TRANSCRIPT_TRANSACTIONS } from './transcript'

/** Every named transaction by its key. A subsystem adds the record of its own file here. */
const REGISTRY: NamedTransactions = {
  ...SESSION_TRANSACTIONS,
  ...EMPTIED_SESSION_TRANSACTIONS,
  ...MESSAGE_TRANSACTIONS,
  ...TOOL_RESULT_TRANSACTIONS,
  ...SPENDING_TRANSACTIONS,
  ...SUBAGENT_RUN_TRANSACTIONS,
  ...TRANSCRIPT_TRANSACTIONS,
  ...EMBEDDING_TRANSACTIONS,
}

/** Answers plain data, or throws an error whose `code` and message belong to the caller. */
export function runNamedTransaction(connection: Database, name: string, args: unknown): unknown {
  const handler = Object.hasOwn(REGISTRY, name) ? REGISTRY[name] : undefined
  if (!handler) throw new CodedError('INVALID_ARGUMENT', `unknown transaction: ${name}`)
  return handler(connection, args)
}

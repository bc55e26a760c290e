/*
 * Joins the transactions of the subsystems into one table and runs them by name. The types for
 * callers are derived from that table, so a new entry is typed without further work.
 * `runNamedTransaction` itself takes any string and unknown arguments, and leaves checking the
 * arguments to the handler.
 */
import type { Database } from 'better-sqlite3'
import { EMBEDDING_TRANSACTIONS } from './embeddings'
import { EMPTIED_SESSION_TRANSACTIONS } from './emptiedSessions'
import { IM_BINDING_TRANSACTIONS } from './imBindings'
import { MESSAGE_TRANSACTIONS } from './messages'
import type { NamedTransaction, NamedTransactions } from './namedTransaction'
import { SESSION_TRANSACTIONS } from './sessions'
import { SPENDING_TRANSACTIONS } from './spending'
import { SUBAGENT_RUN_TRANSACTIONS } from './subagentRuns'
import { TOOL_RESULT_TRANSACTIONS } from './toolResults'
import { CodedError } from './transactionErrors'
import { TRANSCRIPT_TRANSACTIONS } from './transcript'
import { WECHAT_TRANSACTIONS } from './wechat'

/** Every named transaction by its key. A subsystem adds the record of its own file here. */
const REGISTRY = {
  ...SESSION_TRANSACTIONS,
  ...EMPTIED_SESSION_TRANSACTIONS,
  ...MESSAGE_TRANSACTIONS,
  ...TOOL_RESULT_TRANSACTIONS,
  ...SPENDING_TRANSACTIONS,
  ...SUBAGENT_RUN_TRANSACTIONS,
  ...TRANSCRIPT_TRANSACTIONS,
  ...EMBEDDING_TRANSACTIONS,
  ...IM_BINDING_TRANSACTIONS,
  ...WECHAT_TRANSACTIONS,
} satisfies NamedTransactions

/**
 * Keeps the exact keys and signatures. If two records shared a key, the one spread later would
 * win.
 */
type Registry = typeof REGISTRY
export type TransactionName = keyof Registry
/**
 * The second parameter, since the first is the connection.
 */
export type TransactionArgs<Name extends TransactionName> = Parameters<Registry[Name]>[1]
export type TransactionResult<Name extends TransactionName> = ReturnType<Registry[Name]>

/** Answers plain data, or throws an error whose `code` and message belong to the caller. */
export function runNamedTransaction(connection: Database, name: string, args: unknown): unknown {
  const known: Readonly<Record<string, NamedTransaction>> = REGISTRY
  // Only own keys count; otherwise a name such as `toString` would find an inherited function and
  // call it.
  const handler = Object.hasOwn(known, name) ? (known[name] as NamedTransaction<unknown>) : undefined
  if (!handler) throw new CodedError('INVALID_ARGUMENT', `unknown transaction: ${name}`)
  return handler(connection, args)
}

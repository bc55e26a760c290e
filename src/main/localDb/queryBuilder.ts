/*
 * Lets drizzle build the SQL while another place executes it. Each statement goes out through send
 * under an operation name that also decides the shape of its rows: arrays for mapped fields,
 * records for plain SQL. The choice is made when a statement is prepared.
 */
import { type AsyncRemoteCallback, drizzle, type SQLiteRemoteSession } from 'drizzle-orm/sqlite-proxy'
import type { DbOperation } from './dbOperations'
import * as schema from './schema'
import type { DbQueryBuilder } from './types'

type Send = (op: DbOperation, args: unknown) => Promise<unknown>

/** Compiles statements here and sends text and parameters to where the connection lives. */
export function createQueryBuilder(send: Send): DbQueryBuilder {
  const run = (sql: string, params: unknown[]) => send('run', { sql, params }) as ReturnType<AsyncRemoteCallback>

  // Selected and returned fields are mapped by position.
  const byPosition: AsyncRemoteCallback = async (sql, params, method) => {
    if (method === 'run') return run(sql, params)
    // For "get", rows holds the one row itself and not a list of rows, hence the cast.
    return { rows: (await send(method === 'get' ? 'rawGet' : 'rawAll', { sql, params })) as unknown[] }
  }
  // Plain SQL names no fields, so its rows are records.
  const byName: AsyncRemoteCallback = async (sql, params, method) => {
    if (method === 'run') return run(sql, params)
    // "values" asks for arrays even from plain SQL.
    if (method === 'values') return byPosition(sql, params, method)
    return { rows: (await send(method === 'get' ? 'queryOne' : 'query', { sql, params })) as unknown[] }
  }

  const builder = drizzle(byPosition, { schema })
  const { session } = builder as unknown as { session: SQLiteRemoteSession<typeof schema, never> }
  // Kept and bound before the method is replaced, since the replacement calls it.
  const prepareMapped = session.prepareQuery.bind(session) as typeof session.prepareQuery
  session.prepareQuery = ((...args: Parameters<typeof prepareMapped>) => {
    const prepared = prepareMapped(...args)
    // Picked by position, so this depends on the parameter order of drizzle's prepareQuery.
    const [, fields, , , mapper] = args
    if (!fields && !mapper) (prepared as unknown as { client: AsyncRemoteCallback }).client = byName
    return prepared
  }) as typeof session.prepareQuery
  return builder as unknown as DbQueryBuilder
}

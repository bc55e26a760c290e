import type { Database } from 'better-sqlite3'

/**
 * One transaction around the steps; an error inside undoes them all. It takes the write lock at once: begun as a reader,
 * it could fail half-way because another process wrote meanwhile.
 */
export function atomically<Result>(connection: Database, steps: () => Result): Result {
  return connection.transaction(steps).immediate()
}

/*
 * Reads and writes the providers that users add as rows of one table, with runtimes and auth as
 * JSON text. Rows become configs through `toConfig`, which validates them again, and configs
 * become columns through `toColumns`, which leaves the headers out. Both updates read the row
 * first, drop stale discoveries against it and move `updated_at` forward; the conditional one also
 * uses that time as a version.
 */
import { isDeepStrictEqual } from 'node:util'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { DbClient } from '../localDb/types'
import { dropStaleDiscoveries, parseCustomProviderConfig } from './customProviderConfig'

interface Row {
  readonly id: string
  readonly name: string
  readonly runtimes: string
  readonly auth: string | null
  readonly updated_at: number
}

const SELECT = 'SELECT id, name, runtimes, auth, updated_at FROM custom_providers'

export async function listCustomProviders(client: DbClient, log: Logger): Promise<CustomProviderConfig[]> {
  const rows = await client.query<Row>(`${SELECT} ORDER BY sort_order, created_at`)
  // Broken JSON or a config that no longer parses costs just that provider; the others still load.
  // Reading a single provider throws instead.
  return rows.flatMap((row) => {
    try {
      return [toConfig(row)]
    } catch (error) {
      log.warn('a stored provider cannot be used', { providerId: row.id, error: errorText(error) })
      return []
    }
  })
}

export async function readCustomProvider(client: DbClient, id: string): Promise<CustomProviderConfig | undefined> {
  const row = await readRow(client, id)
  return row && toConfig(row)
}

export async function createCustomProvider(
  client: DbClient,
  config: CustomProviderConfig,
  now: number,
): Promise<CustomProviderConfig> {
  const next = parseCustomProviderConfig(config)
  const { name, runtimes, auth } = toColumns(next)
  // A new provider goes to the end: an empty table gives -1 + 1 = 0, a highest order of 4 gives 5.
  await client.exec(
    `INSERT INTO custom_providers (id, name, runtimes, auth, sort_order, created_at, updated_at)
     VALUES (?, ?, ?, ?, (SELECT coalesce(max(sort_order), -1) + 1 FROM custom_providers), ?, ?)`,
    [next.id, name, runtimes, auth, now, now],
  )
  return next
}

/** Nothing when there is no such provider. */
export async function updateCustomProvider(
  client: DbClient,
  id: string,
  config: CustomProviderConfig,
  now: number,
): Promise<CustomProviderConfig | undefined> {
  const row = await readRow(client, id)
  if (!row) return undefined
  // The id argument replaces the one in the config, so an update can't rename a provider.
  const next = dropStaleDiscoveries(toConfig(row), parseCustomProviderConfig({ ...config, id }))
  const { name, runtimes, auth } = toColumns(next)
  await client.exec('UPDATE custom_providers SET name = ?, runtimes = ?, auth = ?, updated_at = ? WHERE id = ?', [
    name,
    runtimes,
    auth,
    nextUpdateTime(row, now),
    id,
  ])
  return next
}

/** False when somebody else has changed the provider since `expected` was read. */
export async function updateCustomProviderIfUnchanged(
  client: DbClient,
  id: string,
  expected: CustomProviderConfig,
  next: CustomProviderConfig,
  now: number,
): Promise<boolean> {
  const row = await readRow(client, id)
  if (!row) return false
  // Parsed like the row, so that both sides have the same form. Comparing columns leaves headers
  // out, since a row never has them.
  const before = parseCustomProviderConfig({ ...expected, id })
  if (!isDeepStrictEqual(toColumns(toConfig(row)), toColumns(before))) return false
  const written = dropStaleDiscoveries(before, parseCustomProviderConfig({ ...next, id }))
  const { name, runtimes, auth } = toColumns(written)
  // The time in the condition catches a write that lands between the read above and this
  // statement: no row matches then, and the answer is false. It works because each update raises
  // the time even if the clock stands still or goes back: 1000 stored and 990 now gives 1001.
  const { changes } = await client.exec(
    'UPDATE custom_providers SET name = ?, runtimes = ?, auth = ?, updated_at = ? WHERE id = ? AND updated_at = ?',
    [name, runtimes, auth, nextUpdateTime(row, now), id, row.updated_at],
  )
  return changes === 1
}

export async function deleteCustomProvider(client: DbClient, id: string): Promise<void> {
  await client.exec('DELETE FROM custom_providers WHERE id = ?', [id])
}

const readRow = (client: DbClient, id: string) => client.queryOne<Row>(`${SELECT} WHERE id = ?`, [id])

/** Always later than the stored time, by which writers recognise a change. */
const nextUpdateTime = (row: Row, now: number) => Math.max(now, row.updated_at + 1)

function toConfig({ id, name, runtimes, auth }: Row): CustomProviderConfig {
  // A null auth is passed on as null, which the parser takes as not given.
  return parseCustomProviderConfig({ id, name, runtimes: JSON.parse(runtimes), auth: auth && JSON.parse(auth) })
}

/** Headers may hold credentials and never reach the database. */
function toColumns({ name, runtimes, auth }: CustomProviderConfig): Pick<Row, 'name' | 'runtimes' | 'auth'> {
  // The state goes along with the headers, as it describes a form's view of them and not the
  // provider.
  const withoutHeaders = Object.entries(runtimes).map(([agent, { headers: _, headersState: _state, ...runtime }]) => [
    agent,
    runtime,
  ])
  return {
    name,
    runtimes: JSON.stringify(Object.fromEntries(withoutHeaders)),
    auth: auth ? JSON.stringify(auth) : null,
  }
}

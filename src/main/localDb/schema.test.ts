import { getTableConfig } from 'drizzle-orm/sqlite-core'
import { afterAll, describe, expect, test } from 'vitest'
import { describeTable, SCHEMA_TABLES } from './schema'
import { addSession } from './schema/testRows'
import { createTestDatabase } from './testing/testDatabase'

const database = await createTestDatabase()
const { connection } = database
afterAll(() => database.close())

interface ColumnInfo {
  readonly name: string
  readonly type: string
  readonly notnull: number
  readonly dflt_value: string | null
  /**
   * 0 outside the primary key, otherwise the column's place in it, counted from 1.
   */
  readonly pk: number
}

interface IndexInfo {
  readonly name: string
  readonly unique: number
  readonly partial: number
  /**
   * 'c' for CREATE INDEX, 'u' for a UNIQUE constraint, 'pk' for a primary key.
   */
  readonly origin: string
}

interface ForeignKeyInfo {
  readonly table: string
  readonly from: string
  readonly to: string
  readonly on_delete: string
}

function migratedTable(name: string) {
  const columns = connection.pragma(`table_info(${name})`) as ColumnInfo[]
  // Indexes that SQLite makes for constraints have generated names and no counterpart among the
  // declared indexes, so they are left out.
  const indexes = (connection.pragma(`index_list(${name})`) as IndexInfo[]).filter((index) => index.origin === 'c')
  const references = connection.pragma(`foreign_key_list(${name})`) as ForeignKeyInfo[]
  return {
    columns: columns.map((column) => ({
      name: column.name,
      type: column.type.toLowerCase(),
      notNull: column.notnull === 1,
      defaultLiteral: column.dflt_value,
    })),
    primaryKey: columns
      .filter((column) => column.pk)
      .sort((a, b) => a.pk - b.pk)
      .map((column) => column.name),
    indexes: indexes
      .map((index) => ({
        name: index.name,
        unique: index.unique === 1,
        partial: index.partial === 1,
        columns: (connection.pragma(`index_info(${index.name})`) as { name: string }[]).map((column) => column.name),
      }))
      .sort(byName),
    references: references.map(({ table, from, to, on_delete }) => `${from} → ${table}.${to} ${on_delete}`).sort(),
  }
}

/**
 * Must return the same properties in the same order of entries as migratedTable; whatever is added
 * to one belongs in the other.
 */
function declaredTable(table: (typeof SCHEMA_TABLES)[number]) {
  const { columns, primaryKey } = describeTable(table)
  const { indexes, foreignKeys } = getTableConfig(table)
  return {
    columns,
    primaryKey,
    indexes: indexes
      .map(({ config }) => ({
        name: config.name,
        unique: config.unique,
        partial: config.where !== undefined,
        columns: config.columns.map((column) => ('name' in column ? column.name : '')),
      }))
      .sort(byName),
    references: foreignKeys
      .map((key) => {
        // SQLite answers one row per column pair of a key, so comparing the first pair is enough
        // for keys of a single column.
        const { columns: from, foreignColumns: to, foreignTable } = key.reference()
        const parent = getTableConfig(foreignTable).name
        // SQLite reports the action in capitals, such as CASCADE.
        return `${from[0]?.name} → ${parent}.${to[0]?.name} ${key.onDelete?.toUpperCase()}`
      })
      .sort(),
  }
}

/**
 * SQLite lists indexes in an order of its own, so both sides are sorted before they are compared.
 */
const byName = (a: { readonly name: string }, b: { readonly name: string }) => (a.name < b.name ? -1 : 1)

test('the migrations make exactly the declared tables', () => {
  // The type 'table' leaves out virtual tables and the shadow tables behind them, which are not
  // declared in code.
  const migrated = connection
    .prepare(`SELECT name FROM pragma_table_list WHERE schema = 'main' AND type = 'table' AND name NOT LIKE 'sqlite_%'`)
    .pluck()
    .all() as string[]
  // Equality of the full lists catches a table missing on either side.
  expect(migrated.sort()).toEqual(SCHEMA_TABLES.map((table) => getTableConfig(table).name).sort())
})

test.each(SCHEMA_TABLES.map((table) => ({ name: getTableConfig(table).name, table })))(
  'table $name stands in the database as declared',
  ({ name, table }) => expect(migratedTable(name)).toEqual(declaredTable(table)),
)

describe('what the database keeps by itself', () => {
  test('the events of a shared task go with their session, and each revision exists once', () => {
    // The events name this session, so it has to exist before they are added.
    addSession(connection, 'shared')
    const add = () =>
      connection.exec(`INSERT INTO shared_task_events (shared_task_id, session_id, revision, kind, terminal, recorded_at)
        VALUES ('task', 'shared', 1, 'authority', 0, 1)`)
    add()
    // The same task and revision a second time must be refused, not stored twice.
    expect(add).toThrow(/UNIQUE/)
    connection.exec("DELETE FROM sessions WHERE id = 'shared'")
    expect(connection.prepare('SELECT count(*) FROM shared_task_events').pluck().get()).toBe(0)
  })

  test('the size and the index of group messages follow their rows', () => {
    const add =
      connection.prepare(`INSERT INTO hook_group_messages (provider, chat_id, message_id, text, sent_at, created_at)
      VALUES ('telegram', 'chat', ?, ?, 1, 1) ON CONFLICT DO NOTHING`)
    // Read anew after each change, since the figures must follow without a call from the test.
    const stats = connection.prepare('SELECT row_count, text_bytes FROM hook_group_message_stats').raw()
    const find = connection.prepare('SELECT rowid FROM hook_group_messages_fts WHERE hook_group_messages_fts MATCH ?')
    add.run('a', '修复数据库')
    // The message id 'a' is taken, so this row is dropped and must not be counted.
    add.run('a', 'sent twice')
    add.run('b', 'hello')
    // Bytes, not characters: five Chinese characters of 3 bytes in UTF-8 make 15, and 'hello' adds
    // 5.
    expect(stats.get()).toEqual([2, 20])
    // The searched word stands inside a text without spaces and must still be found.
    expect(find.all('数据库')).toHaveLength(1)
    connection.exec("DELETE FROM hook_group_messages WHERE message_id = 'a'")
    // The deleted text takes its 15 bytes along, leaving 'hello' alone.
    expect(stats.get()).toEqual([1, 5])
    expect(find.all('数据库')).toHaveLength(0)
  })
})

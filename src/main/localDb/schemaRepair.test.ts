/*
 * Runs the drift repair and the start-up repairs on databases made by the test helper, breaking
 * each one in a known way first. The drift tests plan and apply in one step, without the backup
 * that the production path takes in between. Results are read back through SQL, so the tests check
 * what the tables hold and not just what was reported.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { DeclaredTable } from './schema'
import { applySchemaDriftRepair, planSchemaDriftRepair } from './schemaRepair'
import { initializeTaskTagPresets, repairManagedDialogueWorkspaceSessions, TASK_TAG_PRESETS } from './startupRepairs'
import { createTestDatabase, type TestDatabase } from './testing/testDatabase'

let database: TestDatabase
const report = () => undefined
beforeEach(async () => {
  database = await createTestDatabase()
})
afterEach(() => database.close())

/**
 * Without tables given, the plan is made against the schema of the build.
 */
function repair(tables?: readonly DeclaredTable[]) {
  const plan = planSchemaDriftRepair(database.connection, report, tables)
  return applySchemaDriftRepair(database.connection, plan, report)
}

test('a new database needs no repair', () => {
  expect(repair()).toEqual({ repaired: [], residual: [] })
})

test('lost columns and tables come back, and what cannot is named', () => {
  const column = (name: string, notNull = false, defaultLiteral: string | null = null) => ({
    name,
    type: 'integer',
    notNull,
    defaultLiteral,
  })
  database.connection.exec('CREATE TABLE t (id integer); INSERT INTO t VALUES (1)')
  // Against a table that has only id, x is NOT NULL with default 0 and can be added, y may be null
  // and can be added, and z is NOT NULL without a default and can only be reported.
  const columns = [column('id'), column('x', true, '0'), column('y'), column('z', true)]
  const pair = { name: 'pair', columns: [column('a', true), column('b', true)], primaryKey: ['a', 'b'] }
  expect(repair([{ name: 't', columns, primaryKey: ['id'] }, pair]).residual).toEqual([
    { table: 't', kind: 'missing-not-null-column', detail: 't.z (integer, NOT NULL, no default)' },
  ])
  // The row that was there before shows how the new columns are filled: x takes its default 0, y
  // is null.
  expect(database.connection.prepare('SELECT * FROM t').all()).toEqual([{ id: 1, x: 0, y: null }])
  const add = database.connection.prepare('INSERT INTO pair VALUES (1, 1)')
  // The first insert succeeds and the same pair again fails, so the created table really has its
  // key over a and b.
  add.run()
  expect(() => add.run()).toThrow('UNIQUE')
})

test('a lost message index is built anew and follows the messages again', async () => {
  const { connection, client } = database
  const insert = `INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES (?, 's', ?, 'user', ?, 1)`
  await client.exec(insert, ['m1', 'c1', '"数据库"'])
  // Losing this one table is enough for the plan to ask for a rebuild of the whole index.
  connection.exec('DROP TABLE messages_fts_rows')
  repair()
  await client.exec(insert, ['m2', 'c2', '"数据"'])
  await client.exec("DELETE FROM messages WHERE id = 'm1'")
  // The text of m1 begins with the searched characters too. Finding m2 alone shows that the insert
  // after the repair was indexed and that the delete took m1 out.
  const found = await client.query('SELECT message_id FROM messages_fts WHERE messages_fts MATCH ?', ['"数 据"'])
  expect(found).toEqual([{ message_id: 'm2' }])
  // The rebuilt index must pass the check, or each start would rebuild it again.
  expect(repair().repaired).toEqual([])
})

test('only a session in the folder that was made for it becomes a dialogue', () => {
  const { connection } = database
  const insert = connection.prepare(
    "INSERT INTO sessions (id, title, working_dir, created_at, updated_at) VALUES (?, '', ?, 1, 1)",
  )
  // Only a has a folder under the root that ends in its own id. The folder of b is named after a,
  // and that of c carries the right id but lies outside /talks.
  insert.run('a', '/talks/2026-01-02/a')
  insert.run('b', '/talks/2026-01-02/a')
  insert.run('c', '/projects/2026-01-02/c')
  expect(repairManagedDialogueWorkspaceSessions(connection, ['/talks'])).toBe(1)
  const dialogues = connection.prepare("SELECT id FROM sessions WHERE workspace_kind = 'dialogue'").pluck().all()
  expect(dialogues).toEqual(['a'])
})

test('untouched default tags get the presets, a renamed one keeps them all', () => {
  const { connection } = database
  const ids = () => connection.prepare('SELECT id FROM task_tags ORDER BY sort_order').pluck().all()
  const old = ids()
  connection.exec("UPDATE task_tags SET name = 'Urgent' WHERE id = 'default:red'")
  initializeTaskTagPresets(connection)
  // One changed name is enough to leave the list as it was, with no preset added.
  expect(ids()).toEqual(old)
  // With its default name back the tag counts as untouched again: the current names decide, not
  // whether anyone ever edited them.
  connection.exec("UPDATE task_tags SET name = 'Red' WHERE id = 'default:red'")
  initializeTaskTagPresets(connection)
  // The first six old tags stay in their order and the presets follow them.
  expect(ids()).toEqual([...old.slice(0, 6), ...TASK_TAG_PRESETS.map((preset) => preset.id)])
})

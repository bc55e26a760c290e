/*
 * Takes one tag through insert, lookup, renaming and plain SQL, on a database that is opened once
 * for the file. The steps build on each other: the last reads expect the name that the update
 * wrote.
 */
import { eq, sql } from 'drizzle-orm'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { taskTags } from './schema'
import { createTestDatabase, type TestDatabase } from './testing/testDatabase'

let database: TestDatabase
beforeAll(async () => {
  database = await createTestDatabase()
})
afterAll(() => database.close())

test('the query builder maps rows, tells what a statement changed and reads plain SQL as records', async () => {
  const queryBuilder = await database.client.queryBuilder()
  const tag = { id: 'mine', name: 'Mine', nameCustomized: true, color: 'none', revision: 1 }
  const inserted = await queryBuilder.insert(taskTags).values(tag).returning()
  expect(inserted).toMatchObject([{ ...tag, sortOrder: null }])
  expect(await queryBuilder.select().from(taskTags).where(eq(taskTags.id, 'mine')).get()).toMatchObject(tag)
  expect(await queryBuilder.select().from(taskTags).where(eq(taskTags.id, 'nobody')).get()).toBeUndefined()
  // Building the statement runs nothing. Awaiting it and calling `run` each execute it, and the
  // second time still counts 1, since SQLite counts matched rows even when their values stay the
  // same.
  const update = queryBuilder.update(taskTags).set({ name: 'Ours' }).where(eq(taskTags.id, 'mine'))
  expect(await update).toMatchObject({ changes: 1 })
  expect(await update.run()).toMatchObject({ changes: 1 })
  const rows = await queryBuilder.all(sql`SELECT id, name FROM task_tags WHERE id = ${'mine'}`)
  expect(rows).toEqual([{ id: 'mine', name: 'Ours' }])
  // `values` answers arrays in the order of the selected columns, where `all` gave records.
  expect(await queryBuilder.values(sql`SELECT id, name FROM task_tags WHERE id = ${'mine'}`)).toEqual([
    ['mine', 'Ours'],
  ])
})

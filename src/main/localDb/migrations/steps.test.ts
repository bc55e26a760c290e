/*
 * Runs migrations with a code step against a database that already holds a row. A temporary copy
 * of the migrations folder gets one more SQL file, and the steps are passed in under the same
 * number. The tests cover a step that succeeds, one that throws, and one that has no file.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { migrateOldRows } from '../testing/migrateOldRows'
import { migrationsDir as shipped } from '../testing/workers'
import type { MigrationStep } from './steps'

/** The shipped migrations and one more. */
function withMigration(seq: number, sql: string): string {
  // A copy, so the shipped folder stays as it is. The number needs four digits, or the listing
  // would pass the file over.
  const folder = makeTestDir()
  fs.cpSync(shipped, folder, { recursive: true })
  fs.writeFileSync(path.join(folder, `${seq}_test.sql`), sql)
  return folder
}

const fill = (connection: Parameters<MigrationStep>[0]) =>
  connection.exec("INSERT INTO project_aliases (project_key, alias, updated_at) VALUES ('/a', 'Old', 1)")

test('a step in code works on the old rows, beside its SQL, and whoever fails leaves them as they were', async () => {
  const migrationsDir = withMigration(9001, 'CREATE TABLE made (alias TEXT);')
  const told: unknown[] = []
  // Writes into the table that the SQL file creates, so it can only succeed when the SQL ran first
  // in the same migration.
  const step: MigrationStep = (connection, report) => {
    const [old] = connection.prepare('SELECT alias FROM project_aliases').pluck().all()
    connection.prepare('INSERT INTO made VALUES (?)').run(String(old).toUpperCase())
    report('info', { event: 'moved' })
  }
  const report = (_: string, payload: object) => void told.push(payload)
  const migrated = await migrateOldRows(9001, fill, { migrationsDir, steps: { 9001: step }, report })
  onTestFinished(() => void migrated.close())
  expect(migrated.prepare('SELECT alias FROM made').pluck().all()).toEqual(['OLD'])
  expect(told).toEqual([{ event: 'moved' }])

  // Deletes before it throws: only a rollback can bring the row back.
  const broken: MigrationStep = (connection) => {
    connection.exec('DELETE FROM project_aliases')
    throw new Error('no')
  }
  // A rejected call returns no connection, so the fill callback keeps it for the check afterwards.
  let left: unknown[] = []
  const failing = migrateOldRows(
    9001,
    (connection) => {
      fill(connection)
      onTestFinished(() => void connection.close())
      left = [connection]
    },
    { migrationsDir, steps: { 9001: broken } },
  )
  await expect(failing).rejects.toThrow('no')
  const [connection] = left as [typeof migrated]
  expect(connection.prepare('SELECT alias FROM project_aliases').pluck().all()).toEqual(['Old'])
})

test('a step without its SQL file, which would never run, is a fault of the build', async () => {
  // The replay compares the keys of the steps with the listed files before it applies anything,
  // and its error names the number.
  const steps = { 9002: () => {} }
  await expect(migrateOldRows(9002, () => {}, { steps })).rejects.toThrow('9002')
})

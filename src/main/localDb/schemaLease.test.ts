/*
 * Checks the schema leases against real files in a fresh temporary directory for each test. The
 * cases cover writers and readers shutting each other out, the takeover of a dead writer's file,
 * and the wait at start-up. All callers run in one process, so what tells their leases apart is
 * the token and not the process id.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import {
  acquireSchemaMigrationReaderLease,
  acquireSchemaMigrationWriterLease,
  acquireSchemaStartupLease,
  downgradeToReader,
  releaseSchemaLease,
} from './schemaLease'

let directory: string
let dbPath: string
beforeEach(() => {
  directory = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-lease-'))
  dbPath = path.join(directory, 'some.db')
})
afterEach(() => fs.rmSync(directory, { recursive: true }))

test('a writer and a reader keep each other out, and a writer can become a reader', async () => {
  const writer = await acquireSchemaMigrationWriterLease(dbPath)
  if (!writer.acquired) throw new Error('the free database has no lease')
  expect(await acquireSchemaMigrationWriterLease(dbPath)).toMatchObject({ reason: 'writer-active' })
  expect(await acquireSchemaMigrationReaderLease(dbPath)).toMatchObject({ reason: 'writer-active' })
  const reader = await downgradeToReader(dbPath, writer.lease)
  // This attempt creates the writer file, counts one reader and removes its file again, which is
  // why the reader asked for next gets in.
  expect(await acquireSchemaMigrationWriterLease(dbPath)).toMatchObject({
    reason: 'readers-active',
    activeReaderCount: 1,
  })
  // This second reader is never released, so the count below is still 1 after the first one has
  // gone.
  expect(await acquireSchemaMigrationReaderLease(dbPath)).toMatchObject({ acquired: true, lease: { kind: 'reader' } })
  releaseSchemaLease(reader)
  expect(await acquireSchemaMigrationWriterLease(dbPath)).toMatchObject({ activeReaderCount: 1 })
})

test('of many that find the lease of a dead writer exactly one takes it over', async () => {
  // The id lives, but it was given to another process since.
  const dead = JSON.stringify({ pid: process.pid, token: 'dead', processStartIdentity: 'another boot/1' })
  for (let round = 0; round < 20; round++) {
    // Also overwrites the live lease that the winner of the round before left behind.
    fs.writeFileSync(`${dbPath}.schema-writer.json`, dead)
    let winners = 0
    // A caller that doesn't get the lock at once leaves the dead file alone and reports an active
    // writer. A pass without a winner is therefore tried again; two winners would fail below.
    while (!winners) {
      const results = await Promise.all(Array.from({ length: 8 }, () => acquireSchemaMigrationWriterLease(dbPath)))
      winners = results.filter((result) => result.acquired).length
    }
    expect(winners).toBe(1)
  }
})

test('an old schema in use is waited for and then named as the reason', async () => {
  const other = await acquireSchemaMigrationReaderLease(dbPath)
  if (!other.acquired) throw new Error('the free database has no lease')
  const ask = (usable: boolean, inUseWaitMs: number) =>
    acquireSchemaStartupLease({ dbPath, token: 'mine', passive: false, isUsableAsItIs: () => usable, inUseWaitMs })
  // The reader lease is granted on each try but given back because the schema is unusable, until
  // 100 ms have passed.
  expect(await ask(false, 100)).toEqual({ acquired: false, reason: 'in-use' })
  const joined = await ask(true, 100)
  if (!joined.acquired) throw new Error('a current database can be shared')
  expect(joined.lease.kind).toBe('reader')
  // Left in place, this lease would count as a reader and keep the last call from becoming the
  // writer.
  releaseSchemaLease(joined.lease)
  // The release comes while the call below is polling, well within its 5000 ms.
  setTimeout(() => releaseSchemaLease(other.lease), 100)
  expect(await ask(false, 5000)).toMatchObject({ acquired: true, lease: { kind: 'writer' } })
})

/*
 * Breaks the database worker on purpose while a session runs, and checks what the session records
 * make of it. Both tests share one database, its worker scripts and the list of reopening results.
 * The first test drives an input and four answers through repeated losses and expects each row
 * once. The second takes a worker script away, so that no reopening can succeed; it leaves the
 * database unusable and therefore has to stay last.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { sessionChannels } from '@marnu/maker-shared/channels'
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { createSessionHost } from '../engine'
import { createInputCoordinator } from '../engine/input'
import { done, FakeAgent, say } from '../engine/testing/fakeAgent'
import { createLocalDb, type LocalDb, type StartupResult } from '../localDb'
import { buildWorkers, makeWorkerBreakable, migrationsDir } from '../localDb/testing/workers'
import { silentLogger, startTestRecords, typedInput } from './records.testing'

let workersDir: string
let endWorker: ReturnType<typeof makeWorkerBreakable>
let userDataDir: string
let localDb: LocalDb
/**
 * Filled by onReopened for both tests; the second one empties it before it looks at its own
 * results.
 */
const reopened: StartupResult[] = []

beforeAll(async () => {
  workersDir = await buildWorkers()
  endWorker = makeWorkerBreakable(workersDir)
  userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-lost-'))
  const text = (key: string) => key
  const onReopened = (result: StartupResult) => void reopened.push(result)
  localDb = createLocalDb({ userDataDir, migrationsDir, workersDir, text, onReopened, logger: silentLogger })
  expect(await localDb.ensureReady('local')).toEqual({ ready: true })
})
afterAll(async () => {
  // The database goes before its folders, as its files and scripts may be in use until then.
  await localDb.dispose()
  for (const folder of [workersDir, userDataDir]) fs.rmSync(folder, { recursive: true })
})

test('a turn in which the database is lost again and again is stored whole, each message once', async () => {
  const client = localDb.getDbClient()
  await client.exec(
    "INSERT INTO sessions (id, title, working_dir, created_at, updated_at) VALUES ('s', '', '/work', 1, 1)",
  )
  const { records, ask, told } = startTestRecords(client)
  const agent = new FakeAgent()
  const host = createSessionHost({ adapters: [agent], storage: records.metaStore, logger: silentLogger })
  const isDirectory = async () => true
  const queue = { host, records: records.inputRecords, isDirectory, logger: silentLogger }
  const coordinator = createInputCoordinator(queue)
  records.attach(host, coordinator)
  await coordinator.ensureQueueRestored('s')

  // The message is stored, but nobody hears of it: the second try must tell the windows as the first one would have.
  endWorker('after')
  coordinator.enqueue('s', typedInput('Go on'))
  await vi.waitFor(() => expect(agent.handle.messages).toHaveLength(1), 10_000)
  const { messages, sessionsPush } = sessionChannels.localDb
  const created = told<{ message: SessionMessage }>(messages.onCreated.name)
  expect(created.map(({ message }) => message.clientId)).toEqual(['input:Go on'])
  expect(told(sessionsPush.onPatched.name)).toContainEqual(
    expect.objectContaining({ patch: expect.objectContaining({ title: 'Go on' }) }),
  )
  const answers = ['One', 'Two', 'Three', 'Four']
  for (const [index, answer] of answers.entries()) {
    // The moment of the loss alternates: 'after' for One and Three, 'before' for Two and Four.
    // With 'after' the row is stored although its answer is lost, so a repeated write must not add
    // another.
    endWorker(index % 2 ? 'before' : 'after')
    agent.handle.emit(say(answer))
    const stored = async () => (await ask(messages.list, 's', { limit: 100 })).messages.map(({ content }) => content)
    // Equality of the whole list fails on a duplicate as well as on a gap: after the second answer
    // it has to be Go on, One, Two. Waiting here also keeps the next loss from hitting two answers
    // at once.
    await vi.waitFor(async () => expect(await stored()).toEqual(['Go on', ...answers.slice(0, index + 1)]), 10_000)
  }
  agent.handle.emit(done())
  const session = () => ask(sessionChannels.localDb.sessions.get, 's')
  await vi.waitFor(async () => expect((await session())?.turnEndedAt).not.toBeNull(), 10_000)
  // One input and four answers; a repeated write that counted its message again would show here.
  expect((await session())?.messageCount).toBe(5)
  // The first loss costs a new worker only; after the others the file was looked into.
  expect(reopened).toEqual([{ ready: true }, { ready: true }, { ready: true }, { ready: true }])
  // The client outlives its worker, so whoever holds it need not fetch a new one.
  expect(localDb.getDbClient()).toBe(client)
  await records.dispose()
})

test('what can not be opened again is told, and fails at once from then on', async () => {
  reopened.length = 0
  const client = localDb.getDbClient()
  fs.renameSync(path.join(workersDir, 'databaseStartup.js'), path.join(workersDir, 'gone.js'))
  endWorker('before')
  // This call was under way when the worker ended, so nobody can tell whether it took effect. The
  // query after it is refused before it is sent, hence the other code.
  await expect(client.tx('message.store', {} as never)).rejects.toMatchObject({ code: 'DB_TRANSPORT_OUTCOME_UNKNOWN' })
  await expect(client.query('SELECT 1')).rejects.toMatchObject({ code: 'DB_TRANSPORT_NOT_SENT' })
  expect(reopened).toMatchObject([{ ready: false, error: { code: 'STARTUP_FAILED' } }])
  expect(localDb.tryGetDbClient()).toBeNull()
})

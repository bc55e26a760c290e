import os from 'node:os'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { archiveOldWorktrees } from './oldWorktrees'
import { runCommand } from './runCommand'
import { runSchedule } from './runSchedule'
import { ScheduleStore } from './scheduleStore'

const processName = 'marnu-test-sh'
const { signal } = new AbortController()

test.each([
  ['true', { status: 'success', resultText: 'done' }],
  // What it remembers until the next run.
  ['echo 1 > "$MARNU_CHECK_STATE"; test -s "$MARNU_CHECK_STATE"', { status: 'success' }],
  ['echo nothing new; exit 1', { status: 'skipped', resultText: 'nothing new' }],
  ['no-such-program --check', { status: 'failed', errorMsg: expect.stringMatching(/^pre-run hook .*no-such-program/) }],
])('the check "%s" decides about the run', async (command, end) => {
  const schedule = { id: 's', preRunHook: { command }, executionMode: 'script', scriptConfig: { command: 'echo done' } }
  const deps = {
    store: { workingDirOf: async () => null },
    homeFolder: os.tmpdir(),
    checksFolder: makeTestDir(),
    processName: () => processName,
    environment: async () => process.env,
  }
  expect(await runSchedule(deps as never, schedule as ScheduleRecord, { signal } as never)).toMatchObject(end)
})

test('a process that has left its group does not hold up the end of a command', async () => {
  const daemon = "require('child_process').spawn('sleep', ['15'], { detached: true, stdio: 'inherit' }).unref()"
  const command = `"${process.execPath}" -e "${daemon}"`
  const place = { workingDir: os.tmpdir(), processName, env: process.env }
  const request = { ...place, command, signal, timeoutMs: 1000 }
  expect(await runCommand(request)).toMatchObject({ timedOut: true })
}, 10_000)

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
})
afterEach(() => database.close())

test('old worktrees go with their sessions, but for those that somebody else has had a use for', async () => {
  const { client } = database
  const store = new ScheduleStore(() => ({ db: client, isCurrent: () => true, push: () => {} }))
  for (let day = 1; day <= 12; day++) {
    await store.insertRun({ id: `run${day}`, scheduleId: 'daily', firedAt: day })
    await store.bindRun(`run${day}`, `s${day}`)
    await client.exec(
      `INSERT INTO sessions (id, title, source, working_dir, pinned_at, created_at, updated_at)
       VALUES (?, '', 'scheduler', ?, ?, ?, 1)`,
      [`s${day}`, day === 1 ? '/project' : `/project/.marnu-worktrees/sched-${day}`, day === 2 ? 1 : null, day],
    )
    const say = `INSERT INTO messages (id, client_id, session_id, role, content, agent_meta, created_at)
      VALUES (?, ?, ?, 'user', '', ?, 1)`
    await client.exec(say, [`m${day}`, `m${day}`, `s${day}`, '{"origin":{"kind":"scheduler"}}'])
    if (day === 3) await client.exec(say, ['own', 'own', 's3', null])
  }
  const archived: string[] = []
  const changeStatus = async (id: string) => archived.push(id)
  await archiveOldWorktrees({ store, records: { changeStatus } }, 'daily')
  expect(archived).toEqual(['s6', 's5', 's4'])
})

test('a schedule that is deleted while its worktree is made leaves no session behind', async () => {
  const { client } = database
  const store = new ScheduleStore(() => ({ db: client, isCurrent: () => true, push: () => {} }))
  const abort = new AbortController()
  const [statuses, made]: string[][] = [[], []]
  const records = {
    makeWorktree: {
      async call() {
        abort.abort(new Error('the schedule was stopped'))
        return { workingDir: '/project/.marnu-worktrees/sched', branch: null }
      },
    },
    createSession: async ({ id }: { id: string }) => void made?.push(id),
    changeStatus: async (id: string, status: string) => void statuses?.push(`${id} ${status}`),
  }
  const schedule = { id: 'a', executionMode: 'agent', workspaceKind: 'project', workingDir: os.tmpdir() }
  const run = runSchedule(
    { store, records } as never,
    { ...schedule, useWorktree: true, targetSessionId: null, preRunHook: null } as ScheduleRecord,
    { signal: abort.signal, runId: 'r' } as never,
  )
  await expect(run).rejects.toThrow('the schedule was stopped')
  expect(statuses).toEqual([`${made?.[0]} deleted`])
})

/*
 * Puts checks, scripts and sessions of schedules through their runs, with real shells, folders and
 * a test database. Where `runSchedule` is called, it gets just the dependencies that the path
 * under test reaches, so a step taken too early would fail on something absent. The later tests
 * follow what surrounds a run: which old worktrees are archived, which changed scripts hold a
 * check back until the user accepts them, and what becomes of a session whose schedule is stopped
 * meanwhile.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { ScheduleInput, ScheduleRecord } from '@marnu/maker-shared/schedules'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../foundation/testProcesses'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { acceptScripts, hasOtherScripts } from './checks/namedScripts'
import { archiveOldWorktrees } from './oldWorktrees'
import { runCommand } from './runCommand'
import { runSchedule } from './runSchedule'
import { ScheduleStore } from './scheduleStore'

/**
 * What the store needs for a schedule but the test of changed scripts doesn't care about.
 */
const usual = {
  ...{ timezone: 'UTC', recurring: true, agentKind: 'pi', model: null },
  ...{ providerId: null, effort: null, fastMode: false, workspaceKind: 'project', useWorktree: false },
  ...{ targetSessionId: null, persistentSession: false, notifyDesktop: true, silentWhenIdle: false },
  ...{ notifyFeishu: false, notifyWecomGroup: false },
  ...{ executionMode: 'agent', scriptConfig: null },
}

const processName = 'marnu-test-sh'
/**
 * Its controller is not kept, so nothing can abort it.
 */
const { signal } = new AbortController()

// A check that ends with 0 lets the script run, whose `echo done` becomes the result. One that
// ends with 1 skips the run with its own words, unless these show that it broke. In the row with
// `set -e` the failing `cat` ends the shell, so its `exit 0` is never reached.
test.each([
  ['true', { status: 'success', resultText: 'done' }],
  // What it remembers until the next run.
  ['echo 1 > "$MARNU_CHECK_STATE"; test -s "$MARNU_CHECK_STATE"', { status: 'success' }],
  ['echo nothing new; exit 1', { status: 'skipped', resultText: 'nothing new' }],
  ['echo nothing new >&2; exit 1', { status: 'skipped', resultText: 'nothing new' }],
  // Interpreters end with 1 when they break, as a check does that has found nothing.
  [`"${process.execPath}" -e "require('gone')"`, { status: 'failed', errorMsg: expect.stringContaining('gone') }],
  [`"${process.execPath}" gone.mjs`, { status: 'failed', errorMsg: expect.stringContaining('gone.mjs') }],
  ['set -e; cat gone.txt; exit 0', { status: 'failed', errorMsg: expect.stringMatching(/^pre-run hook .*gone.txt/) }],
  ['printf "Traceback (most recent call last):\\n  File" >&2; exit 1', { status: 'failed' }],
  ['no-such-program --check', { status: 'failed', errorMsg: expect.stringMatching(/^pre-run hook .*no-such-program/) }],
])('the check "%s" decides about the run', async (command, end) => {
  // A script needs no session, which keeps agents and records out of this test.
  const schedule = { id: 's', preRunHook: { command }, executionMode: 'script', scriptConfig: { command: 'echo done' } }
  // Without a working folder of its own the schedule runs in `homeFolder`, which has to exist.
  const deps = {
    store: { workingDirOf: async () => null },
    homeFolder: makeTestDir(),
    checksFolder: makeTestDir(),
    processName: () => processName,
    environment: async () => process.env,
  }
  expect(await runSchedule(deps as never, schedule as ScheduleRecord, { signal } as never)).toMatchObject(end)
})

test('a process that has left its group does not hold up the end of a command', async () => {
  // `detached` takes the sleeper out of the group that is ended with the command, and `inherit`
  // lets it keep the output open. Waiting for the output to close would take 15 seconds, longer
  // than the 10 this test has.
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
  // Session 1 worked in the project itself, 2 is pinned and 3 has a message of the user. The
  // others have only the worktree and the scheduler's message.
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
    // The origin marks the message as the scheduler's, so it doesn't count as use by somebody.
    await client.exec(say, [`m${day}`, `m${day}`, `s${day}`, '{"origin":{"kind":"scheduler"}}'])
    // Without an origin it counts as written by the user.
    if (day === 3) await client.exec(say, ['own', 'own', 's3', null])
  }
  const archived: string[] = []
  const changeStatus = async (id: string) => archived.push(id)
  await archiveOldWorktrees({ store, records: { changeStatus } }, 'daily')
  // The six newest, s12 to s7, stay. Of the six before them s3, s2 and s1 are exempt, which leaves
  // these, newest first.
  expect(archived).toEqual(['s6', 's5', 's4'])
})

/** Scripts that lead to others. */
const IMPORTING = {
  'js.mjs': "import near from './near.js'\nreadFileSync('./state.json')",
  'near.ts': "export * from './lib'\nexport const far = () => import('./far.js')",
  'py.py': 'import os\nfrom tools import net, files as f',
  'rb.rb': "require_relative '../lib/look'",
  'sh.sh': '. "$(dirname "$0")/common.sh"',
}

// The second column is the file that changes, the third whether that matters. `js.mjs` leads to
// `near.ts` though it says `near.js`, and from there to `lib/index.ts` and `far.ts`. `state.json`
// and `notes.txt` are only read as data, so they may change.
test.each([
  ['node scripts/check.mjs', 'scripts/check.mjs', true],
  ['CI=1 ./scripts/check.sh --all && bash "scripts/more"', 'scripts/more', true],
  ['test -s notes.txt', 'notes.txt', false],
  ['node scripts/js.mjs', 'scripts/lib/index.ts', true],
  ['node scripts/js.mjs', 'scripts/far.ts', true],
  ['node scripts/js.mjs', 'scripts/state.json', false],
  ['python3 scripts/py.py', 'scripts/tools/net.py', true],
  ['ruby scripts/rb.rb', 'lib/look.rb', true],
  ['sh scripts/sh.sh', 'scripts/common.sh', true],
])('with the check "%s" of a project, another %s waits for the user: %s', async (command, changed, waits) => {
  const store = new ScheduleStore(() => ({ db: database.client, isCurrent: () => true, push: () => {} }))
  const workingDir = makeTestDir()
  const file = path.join(workingDir, changed)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.mkdirSync(path.join(workingDir, 'scripts'), { recursive: true })
  for (const [name, text] of Object.entries(IMPORTING)) fs.writeFileSync(path.join(workingDir, 'scripts', name), text)
  fs.writeFileSync(file, 'first')
  const input = {
    name: 'Look',
    prompt: 'look',
    trigger: { kind: 'cron', cronExpr: '* * * * *' },
    workingDir,
    preRunHook: { command },
  }
  await store.insert('a', { ...usual, ...input } as ScheduleInput, null, 1, 'look')
  const read = async () => (await store.get('a')) ?? expect.fail('no schedule')
  const look = async () => hasOtherScripts(store, await read())
  // Neither the first look, with nothing to compare to, nor a second at the same files may report
  // a change.
  expect([await look(), await look()]).toEqual([false, false])
  fs.writeFileSync(file, 'second')
  // Another name of the schedule says nothing about its scripts.
  await store.update('a', { ...(await read()), name: 'See' }, 2)
  expect(await look()).toBe(waits)
  if (waits) {
    // With only the store at hand, the run must be skipped before the check starts: running it
    // would call dependencies that aren't given.
    const end = await runSchedule({ store } as never, await read(), { signal } as never)
    expect(end).toMatchObject({ status: 'skipped', isLast: true })
  }
  // Accepting makes the present content the known one, so the same files no longer differ.
  await acceptScripts(store, await read())
  expect(await look()).toBe(false)
})

test('a schedule that is deleted while its worktree is made leaves no session behind', async () => {
  const { client } = database
  const store = new ScheduleStore(() => ({ db: client, isCurrent: () => true, push: () => {} }))
  const abort = new AbortController()
  const [statuses, made]: string[][] = [[], []]
  const records = {
    makeWorktree: {
      // Aborts in the middle of `makeSession`, after the last look at the signal. The session is
      // therefore still created and has to be taken back afterwards.
      async call() {
        abort.abort(new Error('the schedule was stopped'))
        return { workingDir: '/project/.marnu-worktrees/sched', branch: null }
      },
    },
    createSession: async ({ id }: { id: string }) => void made?.push(id),
    changeStatus: async (id: string, status: string) => void statuses?.push(`${id} ${status}`),
  }
  const schedule = { id: 'a', executionMode: 'agent', workspaceKind: 'project', workingDir: os.tmpdir() }
  // The context has no `onSessionBound`: the run must end before it is bound to the session.
  const run = runSchedule(
    { store, records } as never,
    { ...schedule, useWorktree: true, targetSessionId: null, preRunHook: null } as ScheduleRecord,
    { signal: abort.signal, runId: 'r' } as never,
  )
  await expect(run).rejects.toThrow('the schedule was stopped')
  // The very session that was created, and no other.
  expect(statuses).toEqual([`${made?.[0]} deleted`])
})

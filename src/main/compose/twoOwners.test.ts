/*
 * Runs two owners through one app to show that neither sees the other's schedules, goals, standing
 * permissions or queue. `startApp` joins real accounts, records, session host and coordinator with
 * a fake agent and small stubs, and returns helpers that speak to them as a window would. The
 * active account decides which of two test databases is read, so `change` is all it takes to
 * become somebody else. The single test then goes from local to ada, back to local, and to ada
 * once more.
 */
import path from 'node:path'
import {
  goalChannels,
  permissionReviewChannels,
  type RequestChannel,
  scheduleChannels,
} from '@marnu/maker-shared/channels'
import type { ScheduleInput } from '@marnu/maker-shared/schedules'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createAccounts } from '../accounts'
import { makeEncryption, makeUserData } from '../accounts/testAccounts'
import { createSessionHost } from '../engine'
import { createInputCoordinator } from '../engine/input'
import { inputOf } from '../engine/input/app.testing'
import { FakeAgent } from '../engine/testing/fakeAgent'
import { createOwnerCapture } from '../foundation/ownerWork'
import { createReadySteps } from '../foundation/ready/readySteps'
import { type Caller, createRouter } from '../foundation/router'
import { addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { buildWorkers } from '../localDb/testing/workers'
import { createSessionRecords } from '../sessions'
import { silentLogger } from '../sessions/records.testing'
import { connectGoals } from './goals'
import { connectPermissionReview } from './permissionReview'
import { connectSchedules } from './schedules'
import { connectTeams } from './teams'

/**
 * Built once for the file, as it stands outside the hooks; `startApp` passes it on as the shell's
 * workers.
 */
const workers = await buildWorkers('src/workers/permissionRules.ts')
let databases: Record<string, TestDatabase>
// Each test gets new databases. Their keys are the owner ids that `databaseOf` looks up, so an
// owner used in `change` needs an entry here.
beforeEach(async () => {
  databases = { local: await createTestDatabase(), ada: await createTestDatabase() }
})
afterEach(() => {
  for (const { close } of Object.values(databases)) close()
})

/**
 * The interval of 3_600_000 ms is one hour, far beyond the waits of this test. So the schedule can
 * be listed without adding a message of its own to what the agent was told.
 */
const schedule: ScheduleInput = {
  ...{
    name: 'Look',
    prompt: 'look at the logs',
    trigger: { kind: 'interval', intervalMs: 3_600_000 },
    timezone: 'UTC',
  },
  ...{
    recurring: true,
    agentKind: 'claude-code',
    model: 'fake-model',
    providerId: null,
    effort: null,
    fastMode: false,
  },
  ...{
    workspaceKind: 'dialogue',
    workingDir: null,
    useWorktree: false,
    targetSessionId: null,
    persistentSession: false,
  },
  ...{
    preRunHook: null,
    notifyDesktop: true,
    notifyFeishu: false,
    notifyWecomGroup: false,
    silentWhenIdle: false,
    executionMode: 'agent',
    scriptConfig: null,
  },
}

/** What works by itself, on the real accounts, sessions and queues. Each owner has a database. */
async function startApp() {
  const userDataDir = makeUserData()
  const accounts = createAccounts({ userDataDir, encryption: makeEncryption() })
  // Looked up on every call, never kept: the same `localDb` object leads to ada's rows as soon as
  // the active session names her as the owner of the data.
  const databaseOf = () => databases[accounts.getActiveAppSession().dataOwnerId ?? ''] as TestDatabase
  const window = { isAlive: () => true, push: () => {} }
  // The bridge registers nothing, since `ask` below goes to the router directly. The one window is
  // there to be listed and swallows what is pushed to it.
  const shell = { bridge: { onCall: () => () => {} }, windows: { all: () => [window] } }
  const router = createRouter(shell as never)
  const localDb = { getDbClient: () => databaseOf().client }
  const captureOwner = createOwnerCapture({ accounts, localDb, router })
  const dialogueRoot = () => path.join(userDataDir, 'dialogues')
  const records = createSessionRecords({ localDb, accounts, router, dialogueRoot, logger: silentLogger })
  const agent = new FakeAgent()
  const sessionHost = createSessionHost({ adapters: [agent], storage: records.metaStore, logger: silentLogger })
  const isDirectory = async () => true
  const deps = { host: sessionHost, records: records.inputRecords, isDirectory, logger: silentLogger }
  const coordinator = createInputCoordinator(deps)
  // Closes a circle: the host and the coordinator are built from parts of the records, and only
  // now do the records get to know both.
  records.attach(sessionHost, coordinator)
  const readySteps = createReadySteps(silentLogger)
  const quit = { onQuit: () => {}, addActivity: () => {}, isShuttingDown: () => false }
  const texts = { t: (key: string) => key, getResolvedMainLocale: () => 'en' }
  const core = {
    shell: { paths: { workers } },
    accounts,
    router,
    readySteps,
    quit,
    texts,
    userDataDir,
    log: silentLogger,
  }
  type Review = (request: object, call: object) => Promise<{ verdict: string; always?: { keep(): void } }>
  // Stays at 'ask' until a reviewer is set through `agents`. `review` below reads the variable
  // when it is called, so it reaches the one that was set last.
  let reviewPermission: Review = async () => ({ verdict: 'ask' })
  const agents = {
    userEnvironment: async () => process.env,
    reviewPermission: { set: (review: Review) => (reviewPermission = review) },
    noteReviewed: { set: () => {} },
    noteTakenBack: () => {},
  }
  const tools = { addSource: () => {}, extendHelper: () => {} }
  const sessions = { agents, records, sessionHost, coordinator, tools, rightsOf: () => undefined }
  const data = { captureOwner }
  // No model ever answers here, so an 'allow' in the test can't be a model's verdict.
  const requestText = async () => ({ ok: false })
  connectSchedules(
    core as never,
    data as never,
    sessions as never,
    requestText as never,
    () => {},
    () => {},
  )
  connectGoals(core as never, data as never, sessions as never, requestText as never)
  const noDevices = { isLinked: () => false, onShutOut: new Set() }
  connectTeams(core as never, data as never, sessions as never, noDevices as never)
  connectPermissionReview(core as never, data as never, sessions as never, requestText as never)

  // Used for the first owner and for each later one: the queues are back before anybody is told
  // that an owner has opened.
  async function open(): Promise<void> {
    await coordinator.restoreQueues()
    accounts.ownerOpened()
  }
  await accounts.enterOwner('local')
  await open()
  // Run once, after the first owner is open, so the steps find an active owner and his database.
  await readySteps.run()
  return {
    coordinator,
    records,
    sessionHost,
    /** Asks an agent's question of the reviewer. */
    review: (command: string) => {
      // Tool, place and request id are the same every time; only the command tells two questions
      // apart.
      const request = { kind: 'permission', requestId: 'r', toolName: 'Bash', input: { command } }
      const place = { agentKind: 'claude-code', sessionId: 's', workingDir: '/work', cwd: '/work', writableDirs: [] }
      const signal = new AbortController().signal
      return reviewPermission(request, { ...place, extraDirs: [], signal })
    },
    // Gathers the messages of every handle the fake agent ever gave out, across owners. So a count
    // of it also covers what was said before a change.
    said: () => agent.handles.flatMap((handle) => handle.messages.map(({ content }) => String(content))),
    async change(owner: 'local' | 'ada') {
      // Has to come before the new session is committed. Otherwise work that still runs would find
      // the next owner's database through `databaseOf`.
      await accounts.endOwnerWork()
      if (owner === 'local') accounts.commitActiveAppSession('local')
      else accounts.commitActiveAppSession('cloud', owner)
      await open()
    },
    // Takes name, arguments and result from the channel's type, and goes through the router as a
    // call from the window.
    async ask<F extends (...args: never[]) => unknown>({ name }: RequestChannel<F>, ...args: Parameters<F>) {
      return (await router.dispatch({ kind: 'window', window } as unknown as Caller, name, args)) as Awaited<
        ReturnType<F>
      >
    },
  }
}

/**
 * Repeats a check until it passes, for at most 10 seconds; after that the last failure is thrown.
 */
const until = (check: () => unknown) => vi.waitFor(check, 10_000)

test('a second owner finds nothing of the first, has all that is his own, and the first loses nothing to him', async () => {
  const { ask, change, coordinator, records, review, said, sessionHost } = await startApp()
  const { schedules } = scheduleChannels
  const { standingPermissions } = permissionReviewChannels
  // Both databases get a session with the same id. Anything kept under the id alone, without its
  // owner, would then turn up with the wrong one.
  for (const { connection } of Object.values(databases)) addSession(connection, 's', { working_dir: '/work' })
  await ask(schedules.create, schedule)
  await ask(goalChannels.goals.set, 's', { objective: 'All tests pass' })
  // Setting the goal is enough to make the agent work; no message was sent by hand.
  await until(() => expect(said()).toEqual([expect.stringContaining('All tests pass')]))
  const waits = inputOf('and the documents')
  // Queued while the goal's turn is still open, so it waits instead of being sent. Its `end` is
  // followed from here to see what the change of owner makes of it.
  coordinator.enqueue('s', waits)
  const end = coordinator.follow('s', waits.clientId)
  const { always } = await review('make release')
  // Keeps the permission for good. Were none offered, `?.` would pass over it and the next
  // expectation would fail.
  always?.keep()
  expect(await review('make release')).toMatchObject({ verdict: 'allow' })

  // What is due of his begins by itself.
  const due = `INSERT INTO schedules (id, name, prompt, cron_expr, timezone, agent_kind, model, workspace_kind, status,
    next_fire_at, created_at, updated_at)
    VALUES ('of ada', 'Ada', 'greet Ada', '0 9 * * *', 'UTC', 'claude-code', 'fake-model', 'dialogue', 'active', 1, 1, 1)`
  // Written straight into the database before ada is opened. A `next_fire_at` of 1 is long past,
  // so the schedule is due at once.
  await databases.ada?.client.exec(due)
  await change('ada')
  // Whoever followed the waiting message gets an answer instead of hanging: its owner has left.
  expect(await end).toMatchObject({ kind: 'left' })
  expect(sessionHost.getSession('s')).toBeUndefined()
  // The greeting is the newest message, started by the due schedule alone.
  await until(() => expect(said().at(-1)).toContain('greet Ada'))
  expect((await ask(schedules.list)).map(({ id }) => id)).toEqual(['of ada'])
  expect(await ask(goalChannels.goals.get, 's')).toBeNull()
  expect(await ask(standingPermissions.list)).toEqual([])
  // The same command that was allowed a moment ago is a question again, because the kept
  // permission belongs to the other owner.
  expect(await review('make release')).toMatchObject({ verdict: 'ask' })
  expect(coordinator.getProjection('s').pendingQueue).toEqual([])
  // Two in all, the goal and the greeting. A third would mean that the first owner's waiting
  // message was sent under the second.
  expect(said()).toHaveLength(2)

  await change('local')
  expect((await ask(schedules.list)).map(({ name }) => name)).toEqual(['Look'])
  expect(await ask(goalChannels.goals.get, 's')).toMatchObject({ objective: 'All tests pass', status: 'active' })
  expect(await review('make release')).toMatchObject({ verdict: 'allow' })
  // The goal's turn was cut off by the change, so its session is reported as interrupted.
  expect((await records.reportInterrupted()).map(({ sessionId }) => sessionId)).toEqual(['s'])
  // The projection shows only what is loaded, so the stored queue has to be back before it is
  // read.
  await coordinator.ensureQueueRestored('s')
  expect(coordinator.getProjection('s').pendingQueue.map(({ text }) => text)).toContain('and the documents')
  // Ends the local owner's work once more, whose goal is active again, before `afterEach` closes
  // the databases.
  await change('ada')
})

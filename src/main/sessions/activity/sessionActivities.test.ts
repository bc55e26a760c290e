/*
 * Follows what a fake agent does through the test engine and records to the phases that windows
 * are told and the end that is kept as unseen. `startApp` is one run of the app; calling it again
 * within a test plays a restart, since only the database is shared between the two. Changes are
 * gathered and told later, so `settle` has to come between an event and a look at `phases` or
 * `told`. `told` lists the pushes in order, while `phases` reads what is current.
 */
import { type RequestChannel, sessionActivityChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { SessionActivity } from '@marnu/maker-shared/sessionActivity'
import { afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { done, FakeAgent, type FakeAgentScript, type FakeEvent, fail, say } from '../../engine/testing/fakeAgent'
import { addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { startTestEngine } from '../engine.testing'
import { startTestRecords, typedInput } from '../records.testing'

const { notificationClearSessionAttention: clear, agentIsland } = sessionActivityChannels

// It is loaded with the first answer, which here would take longer than the tests wait.
beforeAll(() => import('../rows/markdownText'))

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  // Nothing happens in s2. It must be missing from the phases, which hold only sessions with
  // something to tell.
  for (const id of ['s1', 's2']) addSession(database.connection, id, { working_dir: '/work' })
})
afterEach(() => database.close())

/** One run of the app. The user looks at `shown`. */
function startApp(script: FakeAgentScript = {}, shown?: string) {
  const app = startTestRecords(database.client, {
    dialogueRoot: () => '/nowhere',
    isLookedAt: (sessionId) => sessionId === shown,
  })
  const agent = new FakeAgent(script)
  const { coordinator } = startTestEngine(app.records, agent)
  const settle = async () => {
    // Telling waits for a `setImmediate`, and what it sets off may queue further steps, so one
    // round would not do. The writes are awaited last, because a restart reads what they stored.
    for (let step = 0; step < 20; step++) await new Promise(setImmediate)
    await app.records.whenStored()
  }
  const ask: typeof app.ask = (channel: RequestChannel, ...args: never[]) => app.ask(channel, ...args) as never
  return {
    ...{ agent, coordinator, records: app.records, ask, settle },
    async send(text: string, more: Partial<QueuedAgentInput> = {}) {
      await coordinator.ensureQueueRestored('s1')
      coordinator.enqueue('s1', { ...typedInput(text), ...more })
      await settle()
    },
    /** What a window reads that opens now. */
    phases: async () =>
      Object.fromEntries(
        (await app.ask(agentIsland.readSessionSnapshots)).map(({ sessionId, phase }) => [sessionId, phase]),
      ),
    /** What the open windows were told, one after another. */
    told: () =>
      app
        .told<readonly SessionActivity[]>(agentIsland.onSessionSnapshots.name)
        .map((changed) => changed.map(({ phase }) => phase).join()),
  }
}

/**
 * The first of these marks the turn as running; repeated ones change nothing until the turn ends.
 */
const status = (outputTokens: number): FakeEvent => ({
  type: 'status',
  data: { status: 'Generating...', isRunning: true, outputTokens },
})

test('a turn is told as it begins and as it ends, however much is said in it', async () => {
  const words = Array.from({ length: 30 }, (_, at) => [status(at), say(`word ${at}`)]).flat()
  // The first turn has no script and stays open until the test emits `done()`. The second emits
  // all sixty events by itself.
  const app = startApp({ turns: [[], words] })
  await app.send('go')
  app.agent.handle.emit(...words)
  await app.settle()
  // The next message takes the place of this one: nothing has ended.
  await app.send('and then')
  app.agent.handle.emit(done())
  await app.settle()
  // Both turns came to the same phase once things had settled, so the second gave no push of its
  // own.
  expect(app.told()).toEqual(['running'])
  app.agent.handle.emit(done())
  await app.settle()
  expect(app.told()).toEqual(['running', 'completed'])
})

/**
 * The end of such a turn is not kept as unseen.
 */
const quiet = { origin: { kind: 'scheduler', isQuiet: true } } as const

// The third column is the phase that remains, undefined for none. An empty turn stays open, so
// that there is something to stop or archive. With `starts` the message never reaches an agent, so
// no turn ends and the mark comes from following the queued input instead.
test.each<[what: string, script: FakeAgentScript, end: string | undefined, act?: (app: App) => unknown]>([
  ['is done', { turns: [[say('Here.'), done()]] }, 'completed'],
  ['has failed', { turns: [[fail('no credit')]] }, 'error'],
  ['never reached its agent', { starts: ['The program is missing'] }, 'error'],
  ['was stopped', { turns: [[]] }, undefined, ({ coordinator }) => coordinator.stop('s1')],
  ['was archived', { turns: [[]] }, undefined, ({ records }) => records.changeStatus('s1', 'archived')],
])('what %s stays marked over restarts as long as nobody has looked', async (_, script, end, act) => {
  const app = startApp(script)
  await app.send('go')
  await act?.(app)
  await app.settle()
  const expected = end ? { s1: end } : {}
  expect(await app.phases()).toEqual(expected)
  // The new app has seen no events. What it shows comes from the stored `unseen_end` alone.
  const next = startApp()
  expect(await next.phases()).toEqual(expected)
  // Who finds it then is told nothing new.
  expect(next.told()).toEqual([])

  // Being merely in sight takes away 'completed' but leaves 'error', which needs an explicit look.
  await next.ask(clear, 's1', 'passive')
  await next.settle()
  expect(await next.phases()).toEqual(end === 'error' ? expected : {})
  await next.ask(clear, 's1', 'explicit')
  await next.settle()
  // A further start proves that the mark is gone from the database too, not just from memory.
  expect([await next.phases(), await startApp().phases()]).toEqual([{}, {}])
})

type App = ReturnType<typeof startApp>

test('what the user looks at, and a run without anything for him, leaves no mark and takes none away', async () => {
  const turns = [[say('Here.'), done()]]
  const shown = startApp({ turns }, 's1')
  await shown.send('go')
  expect(await shown.phases()).toEqual({})

  const app = startApp({ turns: [...turns, ...turns, ...turns] })
  await app.send('first watch', quiet)
  expect(await app.phases()).toEqual({})
  await app.send('go on')
  // While the quiet run goes on, 'running' covers the earlier mark. Afterwards the mark must show
  // again.
  await app.send('watch', quiet)
  expect(await app.phases()).toEqual({ s1: 'completed' })
})

test('a question stands over all else, and a turn that a crash cut off is marked', async () => {
  const app = startApp()
  await app.send('go')
  // Its promise stays open until the question is dismissed below, so it is not awaited.
  void app.agent.handle.ask({ kind: 'permission', requestId: 'q1', toolName: 'Bash', input: {} })
  await app.settle()
  // The turn still runs, but a question comes before 'running' in the order of phases.
  expect(app.records.activity.find('s1')).toEqual({
    ...{ sessionId: 's1', phase: 'needs-interaction', isAtWork: true, interactionKind: 'permission' },
    currentActionSummary: '等待权限确认',
  })
  app.records.questions.dismiss('s1', 'q1', 'answered')
  await app.settle()
  expect(await app.phases()).toEqual({ s1: 'running' })

  await new Promise((resolve) => setTimeout(resolve, 5))
  // The first app never ended its turn, which is all that a crash leaves behind.
  const next = startApp()
  await next.records.reportInterrupted()
  const third = startApp()
  await third.coordinator.offerContinuation('s1')
  await third.settle()
  // The offer to go on is there as well, but an unseen end ranks above it. Clearing the error
  // brings the offer to light.
  expect(await third.phases()).toEqual({ s1: 'error' })
  await third.ask(clear, 's1', 'explicit')
  await third.settle()
  // The user still has to say whether it goes on.
  expect(await third.phases()).toEqual({ s1: 'needs-interaction' })
})

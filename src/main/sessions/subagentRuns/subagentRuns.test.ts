import type { SubagentActivity, SubagentRunDetail, SubagentRunPage } from '@marnu/maker-shared/channels'
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { OwnerWork } from '../../foundation/ownerWork'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { silentLogger } from '../records.testing'
import { createSubagentRuns, type SubagentRunsOptions } from '.'
import { appendActivity, parseActivity } from './activity'
import { MAX_ACTIVITY, RUN_PAGE } from './limits'
import { decodeCursor } from './runCursor'

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  addSession(database.connection, 's1')
  const content = JSON.stringify({ toolName: 'Agent', input: { description: 'Look', prompt: 'Look around' } })
  // The early time matters: a run is shown or hidden by the newest message created at or before
  // its start, and this is the message that the rewinding test relies on.
  addMessage(database.connection, 's1', 'call', { role: 'tool_use', tool_use_id: 't1', content, created_at: 10 })
})
afterEach(() => database.close())

interface Handlers {
  readonly maker: {
    readonly subagents: {
      list(caller: null, sessionId: string, cursor?: string): Promise<SubagentRunPage>
      get(caller: null, sessionId: string, name: string): Promise<SubagentRunDetail | null>
      resume(caller: null, sessionId: string, name: string, prompt: string): Promise<void>
    }
  }
}

/** One run of the app. */
function start() {
  // The payloads that were pushed, in order; the channel they went to is dropped.
  const told: unknown[] = []
  const owner: OwnerWork = {
    isCurrent: () => true,
    db: database.client,
    push: (_, payload) => void told.push(payload),
  }
  let served: unknown
  const router = {
    serve(_: unknown, handlers: unknown) {
      // `start` reads `served` right after `createSubagentRuns` returns, so the handlers have to
      // be registered during that call and not later.
      served = handlers
      return () => undefined
    },
  } as unknown as SubagentRunsOptions['router']
  const captureOwner = () => owner
  const resumed: unknown[] = []
  const wakeSession = async () => ({
    async resumeBackgroundTask(...task: readonly unknown[]) {
      // Keeps the whole argument list, so an entry of `resumed` reads as agent, prompt, options.
      resumed.push(task)
      return task
    },
  })
  const runs = createSubagentRuns({
    captureOwner,
    router,
    getSession: () => undefined,
    wakeSession,
    whenStored: async () => {},
    logger: silentLogger,
  })
  const { subagents } = (served as Handlers).maker
  return {
    told,
    resumed,
    resume: (name: string, prompt: string) => subagents.resume(null, 's1', name, prompt),
    // Observing is not awaited here. A test that reads the database afterwards has to await
    // `stored()` first.
    tell: (...updates: readonly ObservedTask[]) => {
      for (const update of updates) runs.observe('s1', update)
    },
    stored: runs.dispose,
    // The way through the served handler, so a cursor passes the same decoding as one from a
    // window.
    list: (cursor?: string) => subagents.list(null, 's1', cursor),
    get: (name: string) => subagents.get(null, 's1', name),
  }
}

/**
 * Any status but `running` counts as terminal. `more` is spread last and not merged deeply: a test
 * that gives a `subagentObservation` replaces the whole of it, phase included.
 */
const news = (status: string, more: Partial<ObservedTask> = {}): ObservedTask => ({
  agentKind: 'claude-code',
  taskId: 'a1',
  parentToolUseId: 't1',
  status,
  subagentObservation: { phase: status === 'running' ? 'progress' : 'terminal', logicalAgentId: 'a1' },
  ...more,
})

test('a subagent is found by each of its names, with what it was told and how it ended', async () => {
  const app = start()
  app.tell(news('running'), news('running', { summary: 'Reads', lastToolName: 'Read' }))
  await app.stored()
  expect(await app.get('t1')).toMatchObject({ status: 'running', title: 'Look', prompt: 'Look around' })
  // A `running` after a terminal status is logged as `resumed` and not as `progress`, and the same
  // run goes on, so the later failure stands beside the earlier completion.
  app.tell(news('completed', { summary: 'Found it' }), news('running'), news('failed', { summary: 'Lost it' }))
  await app.stored()
  const run = await app.get('a1')
  expect(run?.activity.map(({ kind, summary }) => [kind, summary])).toEqual([
    ['started', undefined],
    ['progress', 'Reads'],
    ['completed', 'Found it'],
    ['resumed', undefined],
    ['failed', 'Lost it'],
  ])
  // The run's own id is a third name, next to the call `t1` and the agent `a1`.
  expect(await app.get(run?.id ?? '')).toEqual(run)
  expect(app.told[0]).toEqual({ sessionId: 's1', runId: run?.id, created: true, firstForSession: true })
})

test('the user lets one go on, and what he asks stands in its conversation', async () => {
  const app = start()
  const subagentObservation = { phase: 'progress', logicalAgentId: 'p1' } as const
  const broken = { phase: 'progress', logicalAgentId: 'p2' } as const
  // Both are of the kind `pi`. The first belongs to `t2`, the second keeps `t1` from `news` and
  // has the diagnostic task type.
  app.tell(
    news('running', { agentKind: 'pi', parentToolUseId: 't2', subagentObservation }),
    news('running', { agentKind: 'pi', taskType: 'pi_subagent_diagnostic', subagentObservation: broken }),
  )
  await app.stored()
  await app.resume('t2', ' and the tests? ')
  // Asked for by its call `t2`, the run is resumed under its logical id `p1`, with the prompt
  // trimmed.
  expect(app.resumed).toEqual([['p1', 'and the tests?', { toolUseId: 't2' }]])
  const asked = database.connection.prepare(
    "SELECT content, agent_meta ->> 'parentToolUseId' AS parent FROM messages WHERE role = 'task_prompt'",
  )
  expect(asked.all()).toEqual([{ content: 'and the tests?', parent: 't2' }])
  // `t1` names the diagnostic run, which can't be resumed though its last status is `running` too.
  await expect(app.resume('t1', 'go on')).rejects.toThrow()
})

test('one that worked when the app went away has stopped', async () => {
  const before = start()
  before.tell(news('running'))
  await before.stored()
  // A second `start` on the same database is the next run of the app. It has heard nothing of the
  // agent, so the stored `running` is told as `stopped`.
  expect((await start().list()).runs).toMatchObject([{ parentToolUseId: 't1', status: 'stopped' }])
})

test('a subagent leaves with its part of the conversation, and late news don’t bring it back', async () => {
  const app = start()
  app.tell(news('running'))
  await app.stored()
  // Marks the call as rewound. It is the last message before the run's start, so the run is hidden
  // while its row stays.
  database.connection.prepare('UPDATE messages SET rewind_at = 99').run()
  app.tell(news('completed'))
  await app.stored()
  expect((await app.list()).runs).toEqual([])
  const stored = database.connection.prepare('SELECT activity FROM subagent_runs').pluck().all()
  // One row with one entry: the late `completed` neither extended the hidden run nor created a
  // second one.
  expect(stored.map((text) => parseActivity(String(text)).length)).toEqual([1])
})

test('the list goes on where its page has ended', async () => {
  const app = start()
  // Three more than a page, so the second page is short and has no cursor. The runs are told in
  // one loop and may share a start time; then the id in the cursor decides where the page ended.
  const count = RUN_PAGE + 3
  for (let index = 0; index < count; index++) {
    const subagentObservation = { phase: 'progress', logicalAgentId: `a${index}` } as const
    app.tell(news('running', { taskId: `a${index}`, subagentObservation }))
  }
  await app.stored()
  const first = await app.list()
  const second = await app.list(first.nextCursor ?? '')
  expect([first.runs.length, second.runs.length, second.nextCursor]).toEqual([RUN_PAGE, 3, null])
  // Lengths alone would miss a run that is on both pages while another is on neither; distinct ids
  // show that none is repeated or lost.
  expect(new Set([...first.runs, ...second.runs].map(({ id }) => id)).size).toBe(count)
})

// The last two are proper base64 of proper JSON, so they are refused for their values: a negative
// time and an empty id.
test.each(['', 'a b', 'x'.repeat(513), btoa('{"startedAt":-1,"id":"a"}'), btoa('{"startedAt":1,"id":""}')])(
  'no cursor: %s',
  (cursor) => expect(() => decodeCursor(cursor)).toThrow('invalid Subagent list cursor'),
)

test('the log keeps its end; what pi says over and over is one entry', () => {
  const log = (agentKind: ObservedTask['agentKind'], count: number) => {
    let entries: readonly SubagentActivity[] = []
    for (let at = 1; at <= count; at++) {
      const update = news('running', { agentKind, summary: `step ${at}` })
      entries = appendActivity(entries, { update, status: 'running', occurredAt: at })
    }
    return entries
  }
  // Four updates leave two entries: the start, and one progress entry that takes over the newest
  // text and time but keeps its sequence 2.
  expect(log('pi', 4)).toMatchObject([{ kind: 'started' }, { summary: 'step 4', occurredAt: 4, sequence: 2 }])
  const long = log('claude-code', MAX_ACTIVITY + 1)
  // One entry too many drops the oldest. The rest keep their numbers, so the sequence runs from 2
  // to `MAX_ACTIVITY + 1` and is no index into the log.
  expect([long.length, long[0]?.sequence, long.at(-1)?.sequence]).toEqual([MAX_ACTIVITY, 2, MAX_ACTIVITY + 1])
  expect(parseActivity('{')).toEqual([])
})

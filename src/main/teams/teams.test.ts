/*
 * Runs teams on the real records and engine, with a scripted agent in place of a real one and a
 * new database for each test. `startTeam` builds a lead; tests then make workers, let them speak
 * or fail by emitting on the handle that `handleOf` finds, and read in `heard` what reached the
 * lead. Much of the work goes on after a call has returned, so results are mostly polled with
 * `until`. That something does not happen can't be polled: such tests first wait for a state by
 * which it would have happened.
 */
import { randomUUID } from 'node:crypto'
import { authorityOf } from '@marnu/maker-shared/authority'
import { teamChannels } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { done, type FakeAgentScript, fail, say } from '../engine/testing/fakeAgent'
import { makeTestDir } from '../foundation/testProcesses'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { startTestRecords } from '../sessions/records.testing'
import { listUnreported } from './teamStore'
import { startTestTeam, until } from './teams.testing'

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
})
afterEach(() => database.close())

/**
 * Reads `database` when it is called, so it works only within a test, after `beforeEach` has set
 * it.
 */
const startTeam = (script?: FakeAgentScript, options?: Parameters<typeof startTestTeam>[2]) =>
  startTestTeam(database, script, options)

test('workers that are made at once share neither the last place nor a name', async () => {
  const { teams, lead, labels } = await startTeam()
  // `allSettled`, because two of the twelve are to be refused: `Promise.all` would reject at the
  // first of them and leave the others uncounted.
  const made = await Promise.allSettled(Array.from({ length: 12 }, () => teams.createWorker(lead, { role: 'tester' })))
  expect(made.filter(({ status }) => status === 'fulfilled')).toHaveLength(10)
  // All were made for the same role, so without the labels still in creation several would get the
  // same name and the set would be smaller than 10.
  expect(new Set(await labels()).size).toBe(10)
  await expect(teams.createWorker(lead, {})).rejects.toThrow('WORKER_LIMIT_HARD_EXCEEDED')
})

test('a worker may do what its lead may: one that plans has workers that plan, and they reach its folders', async () => {
  const { records, teams } = await startTeam()
  // Three different folders, so that a mix-up of working, writable and readable ones shows.
  const [workingDir, other, readable] = [makeTestDir(), makeTestDir(), makeTestDir()]
  const rights = { permissionMode: 'acceptEdits', planMode: true, writableDirs: [other], extraDirs: [readable] }
  const place = { workingDir, workspaceKind: 'project', title: 'Planner' } as const
  const options = { agentKind: 'claude-code', model: 'fake-model', effort: null } as const
  // The lead of `startTeam` has mode `ask` and no plan mode, which would prove nothing here, so
  // this test makes its own and starts a team for it.
  const lead = await records.createSession({ ...options, ...place, ...rights }, 'desktop')
  await teams.start(lead)
  const { sessionId } = await teams.createWorker(lead, { label: 'tester' })
  // No rights are passed, so those of the lead's turn count. The mode is not copied: `makeWorker`
  // takes the narrower reach and turns that back into a mode, which has to come out as
  // `acceptEdits` again.
  expect(await records.inputRecords.readCreateOptions(sessionId)).toMatchObject(rights)
  // In a turn that has to ask, it makes none that need not.
  const asking = await teams.createWorker(lead, { label: 'asking' }, { trust: 'own', reach: 'ask' })
  const made = await records.inputRecords.readCreateOptions(asking.sessionId)
  // Only the mode gets narrower, from `acceptEdits` to `ask`. Plan mode and folders come from the
  // lead's options whatever the turn may do.
  expect(made).toMatchObject({ ...rights, permissionMode: 'ask' })
})

test('a task that is sent again makes no second worker, and is given anew only when it has changed', async () => {
  const { ask, lead, labels, handleOf } = await startTeam({ turns: [[done()], [done()]] })
  // The caller chooses the id, and by it a repeated request is known: `createOnce` queues by
  // session id and looks for a worker that has it.
  const sessionId = randomUUID()
  const create = (task: string) => ask(teamChannels.teams.createWorker, lead, { sessionId, label: 'tester', task })
  // Compares only the last line of each message, so text that precedes the task does not matter.
  // Before the agent has started this is undefined, and `until` tries again.
  const told = () => handleOf(sessionId)?.messages.map(({ content }) => String(content).split('\n').at(-1))
  // The first call makes the worker and gives the task. The second has the same text, hence the
  // same hash as client id, and sends nothing. The third finds the worker but has a new text,
  // which is sent.
  await Promise.all([create('Run the checks'), create('Run the checks'), create('Run all checks')])
  await until(() => expect(told()).toEqual(['Run the checks', 'Run all checks']))
  // The id depends on the text alone, not on which task came last: going back to the first text is
  // a repeat, too, and the count stays at 2.
  await create('Run the checks')
  await create('Run all checks')
  expect([await labels(), told()?.length]).toEqual([['tester'], 2])
})

test('a team that ends leaves no worker behind, not even one that was being made', async () => {
  const { records, teams, lead, archived } = await startTeam()
  await teams.createWorker(lead, { label: 'first' })
  // Not awaited, so that the lead is archived while this worker is still being made.
  const late = teams.createWorker(lead, { label: 'late' })
  const ended = records.changeStatus(lead, 'archived')
  // It may succeed or be refused, depending on how far it was when the team ended. Either is fine
  // as long as its session ends up archived.
  await late.catch(() => {})
  await ended
  // A worker's session has its label as title. Capitals sort before small letters, hence `Lead`
  // comes first.
  await until(async () => expect((await archived()).toSorted()).toEqual(['Lead', 'first', 'late']))
})

test.each(['alone', 'with its team'])('what a worker has read is kept shorter once it is archived %s', async (way) => {
  const { teams, lead, work } = await startTeam()
  const sessionId = await work()
  const { client } = database
  // The row is written directly, with 5 × 2000 = 10,000 characters, as the result of a tool that
  // no agent has run.
  await client.exec(
    `INSERT INTO messages (id, client_id, session_id, role, content, created_at)
     VALUES ('m', 'm', ?, 'tool_result', ?, 1)`,
    [sessionId, 'long '.repeat(2000)],
  )
  // Archiving one worker and ending the whole team are separate calls, and both must lead to the
  // shortening.
  await (way === 'alone' ? teams.archiveWorker(lead, 'tester', 'user') : teams.end(lead))
  const read = () => client.queryOne<{ content: string }>("SELECT content FROM messages WHERE id = 'm'")
  await until(async () => expect((await read())?.content).toContain('tool_result_compacted'))
})

test('the lead hears of the end of what it has asked for, also after an interruption, and of nothing else', async () => {
  const { coordinator, records, work, handleOf, heard } = await startTeam()
  const worker = await work()
  handleOf(worker)?.emit(say('Let me see'), fail('overloaded'))
  // The failed turn leaves one entry in the queue, with which the worker can go on. `resume` sends
  // it, so the handle then has two messages: the task and the continuation.
  await until(() => expect(coordinator.getProjection(worker).pendingQueue).toHaveLength(1))
  coordinator.resume(worker)
  await until(() => expect(handleOf(worker)?.messages).toHaveLength(2))
  handleOf(worker)?.emit(say('Two fail.'), done())
  // Compares the whole list: a report about the interruption itself would be a second entry and
  // fail the test.
  await until(() => expect(heard()).toEqual([expect.stringContaining('tester has finished:\n\nTwo fail.')]))
  const createOpts = await records.inputRecords.readCreateOptions(worker)
  if (!createOpts) throw new Error('no worker')
  const chatMessage = { clientId: 'own', role: 'user', content: 'Thanks', createdAt: '' }
  // This comes from the user and not from the lead, so the end of the turn it starts is no answer
  // to the lead.
  coordinator.enqueue(worker, {
    authority: authorityOf('user'),
    clientId: 'own',
    text: 'Thanks',
    persistedContent: 'Thanks',
    chatMessage,
    createOpts,
  })
  await until(() => expect(handleOf(worker)?.messages).toHaveLength(3))
  handleOf(worker)?.emit(say('Gladly.'), done())
  // Waits until the turn is over and its records are stored. Counting earlier would pass even if a
  // report were still to come.
  await until(() => expect(coordinator.getProjection(worker).activeClientId).toBeNull())
  await records.whenStored()
  expect(heard()).toHaveLength(1)
})

// Dropping the continuation makes the failure final, so its error is told. Stopping the worker or
// writing something else counts as a stop by the user.
test.each([
  ['drops what it was to go on with', /tester could not go on: overloaded/],
  ['stops it', /tester was stopped by the user/],
  ['says something else', /tester was stopped by the user/],
] as const)('the lead hears of an interrupted turn when the user %s', async (act, told) => {
  const { coordinator, records, work, handleOf, heard } = await startTeam()
  const worker = await work()
  handleOf(worker)?.emit(say('Let me see'), fail('overloaded'))
  // `until` hands on what the check returns, here the queue with its one entry, whose `clientId`
  // the drop needs.
  const [continuation] = await until(() => {
    const { pendingQueue } = coordinator.getProjection(worker)
    expect(pendingQueue).toHaveLength(1)
    return pendingQueue
  })
  // As long as the continuation waits, the turn may still go on, so nothing is told yet.
  expect(heard()).toEqual([])
  const createOpts = await records.inputRecords.readCreateOptions(worker)
  if (!createOpts || !continuation) throw new Error('no worker')
  const chatMessage = { clientId: 'own', role: 'user', content: 'Wait', createdAt: '' }
  if (act === 'stops it') await coordinator.stop(worker)
  else if (act === 'says something else') {
    coordinator.enqueue(worker, {
      authority: authorityOf('user'),
      clientId: 'own',
      text: 'Wait',
      persistedContent: 'Wait',
      chatMessage,
      createOpts,
    })
  } else coordinator.drop(worker, continuation.clientId)
  await until(() => expect(heard()).toEqual([expect.stringMatching(told)]))
})

test('a lead that the user has stopped is not called again by its workers, and hears of them when it goes on', async () => {
  const { coordinator, records, lead, work, handleOf, heard, teams } = await startTeam()
  // The text is the client id as well, so each call within a test needs a different text.
  const speak = async (text: string) => {
    const createOpts = await records.inputRecords.readCreateOptions(lead)
    if (!createOpts) throw new Error('no lead')
    const chatMessage = { clientId: text, role: 'user', content: text, createdAt: '' }
    coordinator.enqueue(lead, {
      authority: authorityOf('user'),
      clientId: text,
      text,
      persistedContent: text,
      chatMessage,
      createOpts,
    })
  }
  // Both workers have their task and are busy. The lead's own agent has no message yet, so
  // `heard()` is still empty.
  const [first, second] = [await work({ label: 'one' }), await work({ label: 'two' })]
  await speak('Share the work')
  await until(() => expect(heard()).toHaveLength(1))
  await coordinator.stop(lead)
  await until(() => expect(coordinator.getProjection(lead).activeClientId).toBeNull())
  // Two ways to reach the lead: the end of a turn and a report in the middle of one. Both have to
  // wait in its queue, which makes two entries.
  handleOf(first)?.emit(say('Two fail.'), done())
  await teams.report(second, 'Half of it is done')
  await until(() => expect(coordinator.getProjection(lead).pendingQueue).toHaveLength(2))
  // The queue is paused and the lead still has just the message from before the stop.
  expect([coordinator.getProjection(lead).queuePaused, heard().length]).toEqual([true, 1])
  await speak('Go on')
  await until(() => expect(heard()).toHaveLength(2))
  // The waiting reports follow only after this turn has ended. Whether they come as one message or
  // as two is left open.
  handleOf(lead)?.emit(say('I see.'), done())
  await until(() => expect(heard().length).toBeGreaterThan(2))
})

test('of an end that the app died at the lead hears once with the next start, of a turn that was cut off not', async () => {
  // Deaf, so the end of the turn below is stored but never passed on to the team.
  const { coordinator, teams, lead, work, handleOf, heard } = await startTeam({}, { isDeaf: true })
  const worker = await work()
  const cutOff = await work({ label: 'other' })
  handleOf(worker)?.emit(say('Two fail.'), done())
  await until(() => expect(coordinator.getProjection(worker).activeClientId).toBeNull())
  // A second set of records on the same database plays the next start of the app. It has to tell
  // the two workers apart: one was cut off in its turn, the other had ended without a report.
  const { records } = startTestRecords(database.client)
  expect((await records.reportInterrupted()).map(({ sessionId }) => sessionId)).toEqual([cutOff])
  expect((await listUnreported(database.client)).map(({ sessionId }) => sessionId)).toEqual([worker])
  await teams.makeUpForReports()
  await until(() => expect(heard()).toEqual([expect.stringContaining('tester has finished:\n\nTwo fail.')]))
  // Ends the lead's turn, so that a repeated report would not be held up by it.
  handleOf(lead)?.emit(done())
  // The app died once more, when the lead had its report and nobody had noted that yet.
  await database.client.exec("UPDATE orca_workers SET status = 'running'")
  // The status is wrong again, but the lead already has the report: this time only the status may
  // be put right.
  await teams.makeUpForReports()
  expect((await teams.list(lead)).map(({ label, status }) => [label, status])).toContainEqual(['tester', 'done'])
  // Looks at both places where a repeat could be, the messages of the agent and the queue.
  expect([heard().length, coordinator.getProjection(lead).pendingQueue]).toEqual([1, []])
})

test('the lead hears that the user has put its worker away, but not what it has done itself', async () => {
  const { records, teams, lead, work, heard, archived } = await startTeam()
  await work({ label: 'one' })
  await teams.archiveWorker(lead, 'one', 'lead')
  // Changes the status of the session itself, without `archiveWorker`, so the team learns of it
  // only through `noteStatus`.
  await records.changeStatus(await work({ label: 'two' }), 'archived')
  await until(() => expect(heard()).toEqual([expect.stringContaining('two was stopped by the user')]))
  // Shows that the silence about `one` is not due to its never having been archived.
  expect(await archived()).toHaveLength(2)
})

test('the lead hears of a worker whose agent can not begin', async () => {
  // The first start is the worker's and fails with this text. The lead's agent starts only when
  // the report is brought to it, and `null` lets that succeed.
  const { teams, lead, heard } = await startTeam({ starts: ['not logged in', null] })
  await teams.createWorker(lead, { label: 'tester', task: 'Run the checks' })
  await until(() => expect(heard()).toEqual([expect.stringMatching(/tester could not begin: .*not logged in/)]))
})

test('of two messages the lead hears that the first did not arrive', async () => {
  const { teams, lead, heard } = await startTeam({ starts: ['not logged in', null] })
  // Without a task nothing is sent yet, so the agent's failing start falls to the messages below.
  await teams.createWorker(lead, { label: 'tester' })
  await Promise.all(['Run the checks', 'Be quick'].map((message) => teams.send(lead, 'tester', message)))
  await until(() => expect(heard()).toEqual([expect.stringMatching(/tester could not begin: .*not logged in/)]))
})

/*
 * Runs two whole apps, a tower and a laptop, each with its own test database and joined by a line
 * in memory. It checks what a lead on the laptop and its workers on the tower learn of each other.
 * A step acts on one computer, and `until` waits for the effect on the other, as news crosses the
 * line in its own time. The tests also cut the line, stop a computer or start one anew, to show
 * that words still arrive, and arrive once.
 */
import { deviceLinkChannels } from '@marnu/maker-shared/channels'
import { afterEach, expect, test } from 'vitest'
import { startLinkedComputer } from '../deviceLink/testing/linkedComputer'
import { createMemoryLine, type MemoryClient } from '../deviceLink/testing/memoryLine'
import { done, type FakeAgentScript, say } from '../engine/testing/fakeAgent'
import type { Caller } from '../foundation/router'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { leadIdOf } from './elsewhereStore'
import { startTestTeam, until } from './teams.testing'
import type { OtherComputers } from './workersElsewhere'

/**
 * Run last in, first out: the computers, pushed after the databases, end before the databases they
 * use are closed. `splice(0)` empties the list, so nothing carries over to the next test.
 */
const ends: (() => unknown)[] = []
afterEach(async () => {
  for (const end of ends.splice(0).reverse()) await end()
})

async function startDatabase(): Promise<TestDatabase> {
  const database = await createTestDatabase()
  ends.push(database.close)
  return database
}

/** An app with teams that the account's other computers reach. */
async function startComputer(client: MemoryClient, database: TestDatabase, script: FakeAgentScript = {}) {
  // Team and link need each other: the link serves the team's router, while the team reaches other
  // computers by the link. So the team gets a function that rejects until `others` is set below.
  let others: OtherComputers | undefined
  const computers = async () => others ?? Promise.reject(new Error('too early'))
  const team = await startTestTeam(database, script, { computers })
  const caller = { kind: 'window', window: { isAlive: () => true, on: () => () => {} } } as unknown as Caller
  const onShutOut = team.teams.shutOut
  const { link, ...linked } = startLinkedComputer({ client, at: { router: team.router, caller, heard: [] }, onShutOut })
  others = { ask: link.invoke, onOnline: link.onOnline, list: async () => [{ deviceId: 'tower', name: 'Tower' }] }
  await linked.begun
  // A test may call this itself and `afterEach` calls it again, so it must bear a second run.
  const end = async () => {
    team.teams.dispose()
    await linked.end()
  }
  return { ...team, ...linked, end }
}

async function startTwo(script?: FakeAgentScript) {
  const line = createMemoryLine()
  const [here, there] = [await startDatabase(), await startDatabase()]
  const tower = await startComputer(line.join('tower'), there, script)
  const laptop = await startComputer(line.join('laptop'), here)
  ends.push(tower.end, laptop.end)
  const workers = async () => (await laptop.teams.list(laptop.lead)).map(({ label, status }) => `${label} ${status}`)
  const sessionsThere = () =>
    there.client.query<{ title: string; status: string }>(
      "SELECT title, status FROM sessions WHERE orca_role = 'worker' ORDER BY created_at",
    )
  return { line, tower, laptop, here, workers, sessionsThere }
}

test('a worker on another computer does its task, asks and reports once, over a line that is cut', async () => {
  const { tower, laptop, workers } = await startTwo()
  const { teams, lead, heard } = laptop
  const rights = { trust: 'own', reach: 'acceptEdits' } as const
  const request = { deviceId: 'Tower', label: 'tester', task: 'Run the checks' }
  const { sessionId, computer } = await teams.createWorker(lead, request, rights)
  expect(computer).toEqual({ deviceId: 'tower', name: 'Tower', isReachable: true })
  // Only the last line of each message counts, as more text may stand before the task. While no
  // agent runs yet this gives undefined, and `until` tries again.
  const told = () => tower.handleOf(sessionId)?.messages.map(({ content }) => String(content).split('\n').at(-1))
  await until(() => expect(told()).toEqual(['Run the checks']))
  // Its lead may do no more than ask.
  expect(await tower.records.inputRecords.readCreateOptions(sessionId)).toMatchObject({ permissionMode: 'ask' })
  expect(await workers()).toEqual(['tester running'])

  await tower.teams.report(sessionId, 'Which ones?')
  await until(() => expect(heard()).toEqual([expect.stringContaining('Which ones?')]))
  laptop.handleOf(lead)?.emit(done())
  laptop.client.cut()
  // The line is cut, yet the call has to resolve: the word is kept here until it can be delivered.
  // The first task ends meanwhile, so its report has to wait on the tower too.
  await teams.send(lead, 'tester', 'All of them')
  tower.handleOf(sessionId)?.emit(say('Two fail.'), done())
  laptop.client.mend()
  await until(() => expect(told()).toEqual(['Run the checks', 'All of them']))
  tower.handleOf(sessionId)?.emit(say('All fail.'), done())
  await until(async () => expect(await workers()).toEqual(['tester done']))
  laptop.handleOf(lead)?.emit(done())
  // Two turns have ended, so the lead must hear of two ends. A report told again after the cut
  // would make it three.
  await until(() => expect(heard().join()).toMatch(/Two fail.*All fail/s))
  expect(
    heard()
      .join()
      .match(/has finished/g),
  ).toHaveLength(2)
}, 30_000)

test('what happens while the app of the lead is off is told once with the next start', async () => {
  const { line, tower, laptop, here } = await startTwo()
  const { lead } = laptop
  const { sessionId } = await laptop.teams.createWorker(lead, { deviceId: 'tower', label: 'tester', task: 'Check' })
  await until(() => expect(tower.handleOf(sessionId)?.messages).toHaveLength(1))
  await laptop.end()
  // Nobody on the laptop listens now; the report stays with the session that stands for the lead
  // on the tower.
  tower.handleOf(sessionId)?.emit(say('All is well.'), done())
  await until(async () => expect(await tower.teams.list(leadIdOf(sessionId))).toMatchObject([{ status: 'done' }]))
  // Both starts use the same database. The first fetches the report, the second shows that it is
  // not told again.
  for (const _ of ['one start', 'the next one']) {
    const again = await startComputer(line.join('laptop'), here)
    ends.push(again.end)
    await again.teams.followWorkersElsewhere()
    await until(async () => expect(await again.teams.list(lead)).toMatchObject([{ label: 'tester', status: 'done' }]))
    await again.records.whenStored()
    await again.end()
  }
  const told = "SELECT content FROM messages WHERE session_id = ? AND role = 'user'"
  expect(await here.client.query(told, [lead])).toEqual([{ content: expect.stringContaining('All is well.') }])
}, 30_000)

test('a worker ends with its team, also when its computer is off just then', async () => {
  const { tower, laptop, sessionsThere } = await startTwo()
  const { teams, lead } = laptop
  for (const label of ['one', 'two']) await teams.createWorker(lead, { deviceId: 'tower', label, task: 'Check' })
  const two = (await teams.list(lead)).find(({ label }) => label === 'two')
  await teams.idleWorker(lead, 'two', 'lead')
  expect(await tower.teams.list(leadIdOf(two?.sessionId ?? ''))).toMatchObject([{ idleSince: expect.any(String) }])
  await teams.archiveWorker(lead, 'one', 'user')
  await until(async () =>
    expect(await sessionsThere()).toEqual([
      { title: 'one', status: 'archived' },
      { title: 'two', status: 'active' },
    ]),
  )
  // With the tower off, ending the team must still succeed; the worker there stays active until
  // the tower is back and learns of it.
  tower.client.stop()
  await teams.end(lead)
  expect((await sessionsThere()).at(-1)?.status).toBe('active')
  tower.client.start()
  await until(async () => expect((await sessionsThere()).at(-1)?.status).toBe('archived'))
  // Both workers were ended from the lead's side, so no report of it may reach the lead.
  expect(laptop.heard()).toEqual([])
}, 30_000)

test('who is shut out has no workers there any more, and its lead hears of it', async () => {
  const { tower, laptop, workers, sessionsThere } = await startTwo()
  await laptop.teams.createWorker(laptop.lead, { deviceId: 'tower', label: 'tester', task: 'Check' })
  const { revokeController } = deviceLinkChannels.deviceLink
  await tower.ask(revokeController, 'phone')
  expect(await workers()).toEqual(['tester running'])
  await tower.ask(revokeController, 'laptop')
  // No `until` here: the worker must be archived by the time the call resolves. The lead hears of
  // it later, over the line.
  expect(await sessionsThere()).toEqual([{ title: 'tester', status: 'archived' }])
  await until(() => expect(laptop.heard()).toEqual([expect.stringContaining('tester was ended there')]))
  expect(await workers()).toEqual([])
}, 30_000)

test('a worker lives in no folder that the user has not opened there, and what could not begin leaves nothing', async () => {
  const { tower, laptop, here, workers, sessionsThere } = await startTwo()
  const { teams, lead } = laptop
  const make = (request: object) => teams.createWorker(lead, { deviceId: 'tower', label: 'tester', ...request })
  await expect(make({ folder: '/etc' })).rejects.toThrow('PERMISSION_DENIED')
  await expect(make({ model: 'unheard-of' })).rejects.toThrow('PRECONDITION_FAILED')
  await expect(make({ deviceId: 'Attic' })).rejects.toThrow('NOT_FOUND')
  // A note left in this table would make the tower count as a computer where something of the
  // laptop still is.
  await until(async () => expect(await here.client.query('SELECT * FROM orca_remote_opens')).toEqual([]))
  expect([await workers(), await sessionsThere()]).toEqual([[], []])
  // The folder of the tower's own lead is one that is open there. The label is free again, as the
  // failed attempts left no worker.
  const { session } = await make({
    folder: (await tower.records.inputRecords.readCreateOptions(tower.lead))?.workingDir,
  })
  expect(session.workingDir).toBeTruthy()
}, 30_000)

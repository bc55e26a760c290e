/*
 * Runs the engine twice on one database, as if the app were quit and started again, and checks
 * that the second run learns from the stored rows how the turn of the first one ended. Each case
 * ends that turn in another way. The second run has to report this end, begin nothing when the
 * same input comes again, and still take a new one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { inputOf } from '../../engine/input/app.testing'
import { done, FakeAgent, type FakeHandle, fail, say } from '../../engine/testing/fakeAgent'
import { addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { startTestEngine } from '../engine.testing'
import { startTestRecords } from '../records.testing'

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  addSession(database.connection, 's1', { working_dir: '/work' })
})
afterEach(() => database.close())

/** One run of the app on the database of the test. */
function startRun() {
  const { records } = startTestRecords(database.client)
  const agent = new FakeAgent()
  const { host, coordinator } = startTestEngine(records, agent)
  return {
    agent,
    coordinator,
    records,
    async send(text: string) {
      await coordinator.ensureQueueRestored('s1')
      coordinator.enqueue('s1', inputOf(text))
    },
    /** As the app ends. */
    async quit() {
      // Comes before the shutdown, so that a turn still running stays open in the database, as the
      // case that was cut off needs it.
      records.freezeTurnMarkers()
      await coordinator.dispose()
      await host.shutdown({ reason: 'app-quit' })
      await records.dispose()
    },
  }
}

const cases: readonly [what: string, act: (handle: FakeHandle) => unknown, end: object][] = [
  ['was done', (handle) => handle.emit(say('Fine'), done()), { kind: 'done' }],
  ['failed', (handle) => handle.emit(say('Hm'), fail('no credit', 'quota')), { kind: 'error', message: 'no credit' }],
  ['was stopped', (handle) => handle.abort(), { kind: 'cancelled' }],
  ['was cut off', (handle) => handle.emit(say('Let me see')), { kind: 'error', reason: 'app-exit' }],
]
test.each(cases)('the next run of the app knows that a turn %s, and begins no second one', async (_, act, end) => {
  const first = startRun()
  await first.send('one')
  await vi.waitFor(() => expect(first.agent.handles[0]?.messages).toHaveLength(1))
  await act(first.agent.handle)
  // Lets the emitted events reach the records, so that whenStored has their writes to wait for.
  await new Promise((resolve) => setTimeout(resolve, 20))
  await first.records.whenStored()
  await first.quit()
  // The turns of this run began before the next one.
  await new Promise((resolve) => setTimeout(resolve, 5))

  const next = startRun()
  await next.records.reportInterrupted()
  // Nothing has been sent in this run yet, so the answer can only come from what is stored.
  expect(await next.coordinator.follow('s1', 'one')).toMatchObject({ ...end, wasTaken: true })
  await next.send('one')
  expect(await next.coordinator.follow('s1', 'one')).toMatchObject(end)
  await next.send('two')
  await vi.waitFor(() => expect(next.agent.handles[0]?.messages).toHaveLength(1))
  // Had the repeated input begun a turn, it would be the first message here instead of the new
  // one.
  expect(String(next.agent.handle.messages[0]?.content)).not.toContain('one')
  next.agent.handle.emit(say('Two'), done())
  await next.quit()
})

/*
 * Puts together a desktop app for tests on a given database: its records, an engine with a fake
 * agent, the requests for sending, and a linked computer. The send requests and the link get the
 * router of the records, so both belong to the same app.
 */
import { createSendTransaction, registerSendRequests } from '../../engine/send'
import { FakeAgent } from '../../engine/testing/fakeAgent'
import type { Caller } from '../../foundation/router'
import type { TestDatabase } from '../../localDb/testing/testDatabase'
import { startTestEngine } from '../../sessions/engine.testing'
import { silentLogger, startTestRecords } from '../../sessions/records.testing'
import { type ComputerOptions, startLinkedComputer } from './linkedComputer'

/** One run of the app at the desk: its sessions, its agent, and the link. */
export function startDesktop(database: TestDatabase, options: Omit<ComputerOptions, 'at'>) {
  const app = startTestRecords(database.client)
  const agent = new FakeAgent()
  const { host, coordinator } = startTestEngine(app.records, agent)
  const transaction = createSendTransaction({ coordinator, records: app.records.inputRecords, logger: silentLogger })
  registerSendRequests({ router: app.router, coordinator, transaction, host })
  // Serves only as the caller of requests. It has no `push`, and nothing fills the `heard` list
  // below.
  const window = { kind: 'window', window: { isAlive: () => true, on: () => () => {} } } as unknown as Caller
  const { begun, end, link } = startLinkedComputer({
    ...options,
    at: { router: app.router, caller: window, heard: [] },
  })
  return { ...app, agent, coordinator, link, begun, end }
}

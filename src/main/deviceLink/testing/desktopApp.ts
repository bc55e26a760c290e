import { createSessionHost } from '../../engine'
import { createInputCoordinator } from '../../engine/input'
import { createSendTransaction, registerSendRequests } from '../../engine/send'
import { FakeAgent } from '../../engine/testing/fakeAgent'
import type { Caller } from '../../foundation/router'
import type { TestDatabase } from '../../localDb/testing/testDatabase'
import { silentLogger, startTestRecords } from '../../sessions/records.testing'
import { type ComputerOptions, startLinkedComputer } from './linkedComputer'

/** One run of the app at the desk: its sessions, its agent, and the link. */
export function startDesktop(database: TestDatabase, options: Omit<ComputerOptions, 'at'>) {
  const app = startTestRecords(database.client)
  const agent = new FakeAgent()
  const { inputRecords, metaStore } = app.records
  const host = createSessionHost({ adapters: [agent], storage: metaStore, logger: silentLogger })
  const isDirectory = async () => true
  const coordinator = createInputCoordinator({ host, records: inputRecords, isDirectory, logger: silentLogger })
  app.records.attach(host, coordinator)
  const transaction = createSendTransaction({ coordinator, records: inputRecords, logger: silentLogger })
  registerSendRequests({ router: app.router, coordinator, transaction, host })
  const window = { kind: 'window', window: { isAlive: () => true, on: () => () => {} } } as unknown as Caller
  const { begun, end, link } = startLinkedComputer({
    ...options,
    at: { router: app.router, caller: window, heard: [] },
  })
  return { ...app, agent, coordinator, link, begun, end }
}

import { createSessionHost } from '../engine'
import { createInputCoordinator } from '../engine/input'
import type { AgentAdapter } from '../engine/types'
import { silentLogger } from './records.testing'
import type { SessionRecords } from './types'

/** The real engine with the agents of a test, over the records of one run of the app. */
export function startTestEngine(records: SessionRecords, ...adapters: readonly AgentAdapter[]) {
  const { inputRecords, metaStore } = records
  const host = createSessionHost({ adapters, storage: metaStore, logger: silentLogger })
  const isDirectory = async () => true
  const coordinator = createInputCoordinator({ host, records: inputRecords, isDirectory, logger: silentLogger })
  records.attach(host, coordinator)
  return { host, coordinator }
}

import path from 'node:path'
import { UNKNOWN_TURN } from '@marnu/maker-shared/authority'
import { expect, test, vi } from 'vitest'
import { createOwnerStay } from '../accounts/ownerStay'
import { makeUserData } from '../accounts/testAccounts'
import { createReadySteps } from '../foundation/ready/readySteps'
import { silentLogger } from '../sessions/records.testing'
import { connectAgentUpdates } from './agentUpdates'

test('whoever left while an update failed is told of it when they are back', async () => {
  const stay = createOwnerStay(silentLogger)
  const readySteps = createReadySteps(silentLogger)
  const folder = makeUserData()
  const enqueue = vi.fn()
  let isUnpacked = false
  let owner = 'ada'
  const core = {
    shell: { facts: { version: '1.0.0' } },
    accounts: { ...stay, ownerScopedUserDataPath: (name: string) => path.join(folder, `${owner} ${name}`) },
    activeOwner: () => owner,
    texts: { t: (key: string) => key },
    log: silentLogger,
    readySteps,
  }
  const captureOwner = () => {
    const captured = owner
    return { isCurrent: () => captured === owner, db: { queryOne: async () => undefined } }
  }
  const tools: ((registry: object) => Promise<void>)[] = []
  const sessions = {
    sessionHost: { listActiveSessions: () => [], getSession: () => undefined },
    coordinator: { ensureQueueRestored: async () => {}, enqueue, whenStored: async () => {} },
    records: {
      questions: { ask: async () => ({ kind: 'permission', behavior: 'allow' }) },
      inputRecords: { readCreateOptions: async () => ({}), readLastRights: async () => UNKNOWN_TURN },
    },
    tools: { extendHelper: (extend: (registry: object) => Promise<void>) => tools.push(extend) },
  }
  const updates = async () => ({
    canInstall: true,
    readyVersion: () => '2.0.0',
    async apply({ mayLeave }: { readonly mayLeave: () => Promise<boolean> }) {
      await vi.waitUntil(() => isUnpacked)
      return (await mayLeave()) ? { status: 'relaunching' } : { status: 'failed', reason: 'nobody waits for it' }
    },
  })
  const activity = {
    anyBackgroundBashRunning: () => false,
    listOtherActivities: () => [],
    anySchedulerRunRunning: async () => false,
  }
  const given = [core, { captureOwner }, sessions, updates, activity] as never[]
  connectAgentUpdates(...(given as unknown as Parameters<typeof connectAgentUpdates>))
  await readySteps.run()
  stay.ownerOpened()
  let propose = async (_: object, _caller: object): Promise<unknown> => undefined
  await tools[0]?.({
    register({ handler }: { readonly handler: typeof propose }) {
      propose = handler
    },
  })
  await propose({}, { sessionId: 's' })

  const change = async (next: string) => {
    await stay.endOwnerWork()
    owner = next
    stay.ownerOpened()
  }
  await change('bob')
  isUnpacked = true
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(enqueue).not.toHaveBeenCalled()
  await change('ada')
  await vi.waitFor(() => expect(enqueue).toHaveBeenCalledExactlyOnceWith('s', expect.anything()))
})

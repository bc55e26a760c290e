import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import type { SecretReading } from '../types'
import { type BindingDeps, openBinding, removeBinding } from './binding'
import { createLife } from './lives.testing'
import { readActiveBinding } from './tasks/taskStore'

const loginOf = (userId: string) => ({ ilinkBotId: `bot of ${userId}`, userId })

let database: TestDatabase
let stored: Map<string, string>
let deps: BindingDeps
beforeEach(open)
afterEach(() => database.close())

async function open(): Promise<void> {
  database = await createTestDatabase()
  stored = new Map()
  const secrets = {
    read(key: string): SecretReading {
      const value = stored.get(key)
      return value === undefined ? { kind: 'missing' } : { kind: 'value', value }
    },
    write: (key: string, value: string) => Boolean(stored.set(key, value)),
    remove: (key: string) => stored.delete(key),
  }
  deps = { db: database.client, secrets }
}

/** A message, and the next cursor. */
async function receive(id: string): Promise<void> {
  const { bindingEpoch = '' } = (await readActiveBinding(deps.db)) ?? {}
  const message = {
    ...{ id, platformMessageId: id, platformSeq: 1, peerId: 'ada', receivedAt: 1, platformCreatedAt: 1, expiresAt: 9 },
    ...{ payloadJson: '', context: { nonce: 'n', ciphertext: 'c', tag: 't' } },
  }
  await deps.db.tx('wechatCommitPollBatch', {
    ...{ bindingEpoch, expectedCursor: '', nextCursor: 'next', now: 1, maxQueuedTasks: 9 },
    messages: [message],
  })
}

const waiting = () => database.connection.prepare('SELECT id FROM wechat_inbox').pluck().all()

test('who logs in again goes on with what waits, and somebody else begins anew', async () => {
  const first = await openBinding(deps, loginOf('ada'))
  await receive('order')
  expect([await openBinding(deps, loginOf('ada')), waiting()]).toEqual([first, ['order']])
  const other = await openBinding(deps, loginOf('eve'))
  expect(other?.bindingEpoch).not.toBe(first?.bindingEpoch)
  expect(waiting()).toEqual([])
  await removeBinding(deps)
  expect([await readActiveBinding(deps.db), stored.size]).toEqual([undefined, 0])

  const secrets = { ...deps.secrets, read: () => ({ kind: 'error' }) as const }
  expect(await openBinding({ ...deps, secrets }, loginOf('ada'))).toBeUndefined()
})

test('wherever the app is killed, the next start leaves nothing of the other account', async () => {
  for (let endsAfter = 0, wasKilled = true; wasKilled; endsAfter++) {
    database.close()
    await open()
    await openBinding(deps, loginOf('ada'))
    await receive('order')
    const { watch, ended } = createLife(endsAfter)
    const life = { ...deps, db: watch(deps.db) }
    wasKilled = (await Promise.race([openBinding(life, loginOf('eve')), ended])) === 'killed'
    await openBinding(deps, loginOf('eve'))
    const epochs = database.connection.prepare('SELECT count(*) FROM wechat_sync_state').pluck().get()
    expect([waiting(), epochs], `after step ${endsAfter}`).toEqual([[], 1])
  }
})

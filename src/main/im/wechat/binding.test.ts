import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { type BindingDeps, bindAccount, type ChatSecrets, readBoundAccount, unbindAccount } from './binding'
import { createLife } from './lives.testing'

const loginOf = (name: string, botToken = `token of ${name}`) => ({
  ...{ botToken, ilinkBotId: `bot of ${name}`, userId: name, baseUrl: 'https://ilinkai.weixin.qq.com/' },
})

let database: TestDatabase
let stored: Map<string, string>
let deps: BindingDeps
let deleted: string[]
beforeEach(open)
afterEach(() => database.close())

async function open(): Promise<void> {
  database = await createTestDatabase()
  stored = new Map()
  deleted = []
  const secrets: ChatSecrets = {
    async read(key) {
      const value = stored.get(key)
      return value === undefined ? { kind: 'missing' } : { kind: 'value', value }
    },
    write: async (key, value) => Boolean(stored.set(key, value)),
    remove: async (key) => stored.delete(key),
  }
  deps = { db: database.client, secrets, deleteFile: async (file) => deleted.push(file) }
}

/** A message with a file, and the next cursor. */
async function receive(id: string): Promise<void> {
  const account = await readBoundAccount(deps)
  if (account.kind !== 'bound') throw new Error(account.kind)
  const { bindingEpoch } = account.credentials
  const message = {
    ...{ id, platformMessageId: id, platformSeq: 1, peerId: 'ada', receivedAt: 1, platformCreatedAt: 1, expiresAt: 9 },
    ...{ sessionId: 's', conversationEpoch: 0, payloadJson: '', context: { nonce: 'n', ciphertext: 'c', tag: 't' } },
  }
  const file = {
    taskId: id,
    id,
    sessionId: 's',
    absPath: `/staged/${id}`,
    originalName: id,
    mimeType: '',
    bytes: 1,
    createdAt: 1,
  }
  await deps.db.tx('wechatCommitPollBatch', {
    ...{
      bindingEpoch,
      expectedCursor: '',
      nextCursor: 'next',
      now: 1,
      maxQueuedTasks: 9,
      mediaBlobs: [],
      mediaRefs: [],
    },
    ...{ messages: [message], fileAttachments: [file] },
  })
}

const waiting = () => database.connection.prepare('SELECT id FROM wechat_inbox').pluck().all()
const whose = async () => {
  const account = await readBoundAccount(deps)
  return account.kind === 'bound' ? account.credentials.botToken : account.kind
}

test('who logs in again goes on with what waits, and somebody else begins anew', async () => {
  expect(await whose()).toBe('unbound')
  await bindAccount(deps, loginOf('ada'))
  await receive('order')
  await bindAccount(deps, loginOf('ada', 'new token'))
  expect([await whose(), waiting()]).toEqual(['new token', ['order']])
  await bindAccount(deps, loginOf('eve'))
  expect([await whose(), waiting(), deleted]).toEqual(['token of eve', [], ['/staged/order']])
  expect([...stored.values()].join()).not.toContain('new token')

  const [login = ''] = [...stored.keys()].filter((key) => stored.get(key)?.includes('eve'))
  stored.set(login, String(stored.get(login)).replace('https:', 'http:'))
  expect(await whose()).toBe('credentials-missing')
  await unbindAccount(deps)
  expect([await whose(), stored.size]).toEqual(['unbound', 0])
})

test('wherever the app is killed, one login holds with all that belongs to it', async () => {
  for (const change of [(life: BindingDeps) => bindAccount(life, loginOf('eve')), unbindAccount]) {
    for (let endsAfter = 0, wasKilled = true; wasKilled; endsAfter++) {
      database.close()
      await open()
      await bindAccount(deps, loginOf('ada'))
      await receive('order')
      const { watch, ended } = createLife(endsAfter)
      const life = { db: watch(deps.db), secrets: watch(deps.secrets), deleteFile: deps.deleteFile }
      wasKilled = (await Promise.race([change(life), ended])) === 'killed'

      const now = await whose()
      const isStill = now === 'token of ada'
      expect(['token of ada', change === unbindAccount ? 'unbound' : 'token of eve']).toContain(now)
      expect([waiting(), isStill && deleted.length], `after step ${endsAfter}`).toEqual(
        isStill ? [['order'], 0] : [[], false],
      )
      if (!isStill) expect([...stored.values()].join()).not.toContain('ada')
      if (!wasKilled) expect(isStill).toBe(false)
    }
  }
})

/*
 * Runs `WechatTaskStore` against a test database, from storing messages to delivering their
 * answers. `receive` stores messages, `answer` takes the next waiting one through lease,
 * acceptance and final answer, and `due` shows which parts could go out and with which token.
 * `deliver` runs the real delivery over a simulated day with a service that may refuse. All
 * helpers share `store` and `database`, which are made anew for each test; a test may replace
 * `store` to change the key.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../../localDb/testing/testDatabase'
import { WechatIlinkError } from '../ilink/ilinkError'
import { createDataKey } from './contextToken'
import { type DeliveryDeps, deliverDueChunks } from './delivery'
import { createReplyChunks } from './replyChunks'
import { type ExpiredTask, WechatTaskStore } from './taskStore'

const DAY_MS = 24 * 60 * 60_000
const bindingEpoch = 'e1'
const WORDS = { nothing: '-', cut: '…', missingFiles: (count: number) => `${count} files more` }
let database: TestDatabase
let store: WechatTaskStore
beforeEach(async () => {
  database = await createTestDatabase()
  store = new WechatTaskStore(database.client, createDataKey())
  const activation = { bindingEpoch, expectedActiveEpoch: null, initialCursor: '', now: 1 }
  await database.client.tx('wechatActivateBindingEpoch', activation)
})
afterEach(() => database.close())

/**
 * Each message has its id as payload, and a token that names it, so an expectation shows which
 * message a token came from. `writtenAt` decides when a message expires, `now` when it was
 * received.
 */
async function receive(
  ids: readonly string[],
  { peerId = 'ada', now = 10, writtenAt = now }: { peerId?: string; now?: number; writtenAt?: number } = {},
) {
  const times = { receivedAt: now, platformCreatedAt: writtenAt }
  const messages = ids.map((id) => ({
    ...{ id, platformMessageId: id, platformSeq: 1, peerId, ...times },
    ...{ payloadJson: id, contextToken: `token of ${id}` },
  }))
  // Expects and leaves the same cursor, so that a test can call `receive` several times.
  const cursor = { expectedCursor: '', nextCursor: '', now, maxQueuedTasks: 50 }
  await store.commitPollBatch({ bindingEpoch, ...cursor, messages })
}

/**
 * The caller doesn't choose the message: the text answers whichever one the store leases next.
 */
async function answer(text: string, now = 10): Promise<void> {
  const task = await store.leaseNextTask({ bindingEpoch, now })
  if (!task) throw new Error('nothing waits')
  await store.markAccepted(bindingEpoch, task.id)
  const outbox = createReplyChunks({ kind: 'final', text }, WORDS)
  await store.commitTerminal({ bindingEpoch, taskId: task.id, now, outbox })
}

const due = async (now = 10, limit?: number) =>
  (await store.listDueOutbox(bindingEpoch, now, limit)).map(({ text, contextToken }) => `${text} by ${contextToken}`)

test('an answer goes out with the newest token of its person, in order, and holds nobody else up', async () => {
  await receive(['one', 'two'])
  await receive(['other'], { peerId: 'eve' })
  await answer('first')
  await answer('second')
  await answer('third')
  // A limit of 0 is raised to 1, so this gives just the first part.
  const [first] = await store.listDueOutbox(bindingEpoch, 10, 0)
  if (!first) throw new Error('nothing is due')
  // With no earlier attempts, the wait is 2000 × 2^0 = 2000 ms, so `first` is due again at 2010.
  await store.markSendFailed(first, 10, { errorCode: 'REFUSED', isRefused: true })
  // At 11 `first` still waits and holds back `second`, which is for the same person. `third` is
  // for `eve` and goes out.
  expect(await due(11)).toEqual(['third by token of other'])
  expect(await due(60_000)).toHaveLength(3)
  await store.refreshPendingOutboxContext({ bindingEpoch, peerId: 'ada', contextToken: 'new', now: 11 })
  // The refresh makes the waiting part due at once and changes the token of ada's parts only.
  expect(await due(11)).toEqual(['first by new', 'second by new', 'third by token of other'])
  await receive(['later'], { now: 12 })
  const outbox = createReplyChunks({ kind: 'notice', text: 'news' }, WORDS)
  expect(await store.commitNotice({ bindingEpoch, peerId: 'ada', now: 12, outbox })).toBe(true)
  expect((await due(12)).at(-1)).toBe('news by token of later')
  // A notice needs the token of an earlier message, and this person has never written.
  expect(await store.commitNotice({ bindingEpoch, peerId: 'unknown', now: 12, outbox })).toBe(false)
})

test('what can not be read any more is given up, and the rest goes on', async () => {
  await receive(['lost', 'moved', 'sound', 'lost later'])
  await answer('gone')
  await answer('sent to somebody else')
  await answer('arrives')
  const exec = (sql: string) => database.connection.exec(sql)
  // A spoiled tag makes the token unreadable. `lost` already has an answer waiting, while `lost
  // later` is yet to be leased, so both ways of giving up are covered.
  exec("UPDATE wechat_inbox SET context_tag = 'AAAA' WHERE id IN ('lost', 'lost later')")
  // This token is intact but belongs to another message. It is encrypted for its binding and task
  // id, so it can't be read under the id of `moved`.
  exec(`UPDATE wechat_inbox SET (context_nonce, context_ciphertext, context_tag) =
    (SELECT context_nonce, context_ciphertext, context_tag FROM wechat_inbox WHERE id = 'sound') WHERE id = 'moved'`)
  expect(await due()).toEqual(['arrives by token of sound'])
  // The lease finds `lost later`, gives it up and asks again in the same call, until nothing is
  // left.
  expect(await store.leaseNextTask({ bindingEpoch, now: 10 })).toBeUndefined()
  store.destroy()
  // A store without its key must not take everything for unreadable.
  await expect(due()).rejects.toThrow('closed')
  expect(database.connection.prepare("SELECT id FROM wechat_inbox WHERE status <> 'failed_terminal'").all()).toEqual([
    { id: 'sound' },
  ])
})

test('with a new key the old messages answer nobody, and hold nothing up', async () => {
  await receive(['done'])
  await store.markAccepted(bindingEpoch, (await store.leaseNextTask({ bindingEpoch, now: 10 }))?.id ?? '')
  await store.endUnawaited(bindingEpoch)
  store = new WechatTaskStore(database.client, createDataKey())
  const notice = () => {
    const outbox = createReplyChunks({ kind: 'notice', text: 'news' }, WORDS)
    return store.commitNotice({ bindingEpoch, peerId: 'ada', now: 10, outbox })
  }
  // The order matters. The notice is stored without reading the old token; listing it then fails
  // to decrypt, which ends the message, and after that no part waits.
  expect([await notice(), await due(), await store.findNextDue(bindingEpoch)]).toEqual([true, [], undefined])
  expect(await notice()).toBe(false)
})

test('after a week off, last week’s orders are named and not run', async () => {
  const now = 8 * DAY_MS
  // Written on day 1, these would have expired on day 2. The expiry is never set before the time
  // of receipt, so it becomes day 8, which is `now`, and they count as expired at once. `hello` is
  // half a day old and has half a day left.
  await receive(['deploy', 'delete it'], { now, writtenAt: DAY_MS })
  await receive(['hello'], { now, writtenAt: now - DAY_MS / 2 })
  const describe = (tasks: readonly ExpiredTask[]) =>
    createReplyChunks({ kind: 'error', text: `Too old: ${tasks.map((task) => task.payloadJson)}` }, WORDS)
  await store.answerExpired({ bindingEpoch, now, describe })
  // The second call must find nothing, or the person would be told twice.
  await store.answerExpired({ bindingEpoch, now, describe })
  expect(await due(now)).toEqual(['Too old: deploy,delete it by token of delete it'])
  expect(await store.leaseNextTask({ bindingEpoch, now })).toMatchObject({
    id: 'hello',
    contextToken: 'token of hello',
  })
})

/** Sends all that is due in a day. `refuses` names what the service doesn't take. */
async function deliver(refuses: (text: string) => boolean, from = 10, until = DAY_MS) {
  const said: string[] = []
  const deleted: string[] = []
  let refusals = 0
  let now = from
  // Texts and file names both come through here, so `refuses` can pick either, and `said` keeps
  // them in the order in which they arrive.
  const take = (text: string) => {
    if (refuses(text)) throw new WechatIlinkError('REFUSED', `no: ${++refusals}`, true)
    said.push(text)
  }
  const deps: DeliveryDeps = {
    store,
    transport: {
      sendMessage: async ({ text }) => take(text),
      uploadMedia: async ({ fileName, kind }) => ({ kind, fileName, encryptedQuery: 'q', aesKeyBase64: 'k' }),
      sendMedia: async ({ uploaded }) => take(uploaded.fileName),
    },
    readFile: async (file, fileName = '?') => {
      if (file === '/gone.bin') throw Object.assign(new Error('gone'), { code: 'ENOENT' })
      return { bytes: Buffer.from('x'), fileName, kind: 'file' }
    },
    deleteFile: async (file) => void deleted.push(file),
    describeMissing: (name) => `without ${name}`,
    refusedText: 'see your computer',
    log: { warn: () => {} },
    // Reads the variable that the loop below moves on, so retry waits pass without real time.
    now: () => now,
  }
  const { signal } = new AbortController()
  // One round per simulated minute, the first at `from` itself.
  for (; now < until; now += 60_000) await deliverDueChunks(deps, bindingEpoch, signal)
  return { said, deleted, refusals }
}

test('an answer arrives whatever becomes of its files', async () => {
  await receive(['draw'])
  await store.markAccepted(bindingEpoch, (await store.leaseNextTask({ bindingEpoch, now: 10 }))?.id ?? '')
  // Six files, of which an answer takes four: `fifth` and `sixth` are only counted, in the closing
  // `2 files more`.
  const files = ['gone', 'refused', 'good', 'fine', 'fifth', 'sixth'].map((name) => ({ absPath: `/${name}.bin`, name }))
  const outbox = createReplyChunks({ kind: 'final', text: '**Done**', files }, WORDS)
  await store.commitTerminal({ bindingEpoch, taskId: 'draw', now: 10, outbox })
  const { said, deleted, refusals } = await deliver((text) => text === 'refused')
  expect(said).toEqual(['Done', 'without gone', 'without refused', 'good', 'fine', '2 files more'])
  expect(deleted).toEqual(['/gone.bin', '/refused.bin', '/good.bin', '/fine.bin'])
  // The refused file is tried again before a text takes its place, but not for the whole day.
  expect(refusals).toBeGreaterThan(1)
  expect(refusals).toBeLessThan(6)
})

test('a text that the service refuses holds up no other one', async () => {
  await receive(['one', 'two'])
  await answer('forbidden')
  await answer('second')
  expect((await deliver((text) => text === 'forbidden')).said).toEqual(['see your computer', 'second'])
})

test('while the service refuses everything, answers wait until the person writes again', async () => {
  await receive(['one', 'two'])
  await answer('first')
  await answer('second')
  // A day of refusals is well within the seven days after which a part is given up, so both
  // answers are still waiting.
  expect((await deliver(() => true)).said).toEqual([])
  await store.refreshPendingOutboxContext({ bindingEpoch, peerId: 'ada', contextToken: 'new', now: DAY_MS })
  // Ending 1 ms after the start allows a single round, so both answers must be due right after the
  // refresh.
  expect((await deliver(() => false, DAY_MS, DAY_MS + 1)).said).toEqual(['first', 'second'])
})

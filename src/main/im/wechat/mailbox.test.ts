/*
 * Plays whole lives of the app against a WeChat test server and a test database, and disturbs them
 * at one point after another. `live` is one life: it answers what an earlier life left open,
 * receives, hands over, answers and delivers. The World holds what survives a kill, so a second
 * `live` on the same World is a restart. One test stops a life after a growing number of steps,
 * the other lets one write after another fail after it was done. Both then compare what ran in the
 * sessions with what the server has shown.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ServiceProxy, startServiceProxy } from '../../foundation/network/serviceProxy.testing'
import { makeTestDir } from '../../foundation/testProcesses'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { clientIdOf } from '../clientId'
import { createWechatServer, WECHAT_HOSTS, WECHAT_LOGIN, type WechatServer } from '../testing/wechatServer'
import type { ImHost, ImInboundMessage } from '../types'
import { WechatIlinkTransport } from './ilink/transport'
import type { WechatHost } from './index'
import { createLife } from './lives.testing'
import { createMailbox } from './mailbox'
import { createDataKey } from './tasks/contextToken'
import { readActiveBinding, WechatTaskStore } from './tasks/taskStore'

let server: WechatServer
let proxy: ServiceProxy
beforeAll(async () => {
  // Looks up `server` at each call, because createWorld replaces it for every round while the
  // proxy is started only once.
  const service = (...args: Parameters<WechatServer['service']>) => server.service(...args)
  proxy = await startServiceProxy(Object.fromEntries(WECHAT_HOSTS.map((host) => [host, service])))
})
afterAll(() => proxy.close())

const EPOCH = 'epoch-1'
const { userId, ilinkBotId: botId } = WECHAT_LOGIN
const folder = makeTestDir()
afterAll(() => fs.rmSync(folder, { recursive: true }))

type State = 'waiting' | 'running' | 'done' | 'told'

/** Sessions as the app has them: a message counts once, a turn that the app died in is over, open answers are stored. */
class Sessions {
  readonly runs: string[] = []
  readonly #turns = new Map<string, { readonly message: ImInboundMessage; state: State }>()
  readonly #database: TestDatabase['connection']
  constructor({ connection }: TestDatabase) {
    this.#database = connection
  }

  async take(message: ImInboundMessage): Promise<void> {
    // A message that is handed over again must not start a second turn, so taking it twice changes
    // nothing.
    if (this.#turns.has(message.messageId)) return
    this.#turns.set(message.messageId, { message, state: 'waiting' })
    // The same id is computed again in `set`, which closes this row once the answer is told.
    const id = clientIdOf({ channel: 'wechat', botContextId: botId, userId }, message.messageId)
    this.#database
      .prepare(
        `INSERT INTO im_replies (client_id, session_id, channel, bot_context_id, user_id, created_at)
         VALUES (?, 's', 'wechat', ?, ?, 1)`,
      )
      .run(id, botId, userId)
  }

  async set(id: string, state: State): Promise<void> {
    const turn = this.#turns.get(id)
    if (!turn) throw new Error('no session has this message')
    turn.state = state
    // Noted at each start of a turn, so a message that ran twice would stand here twice.
    if (state === 'running') this.runs.push(turn.message.text)
    if (state !== 'told') return
    const client = clientIdOf({ channel: 'wechat', botContextId: botId, userId }, id)
    this.#database.prepare('UPDATE im_replies SET done_at = 1 WHERE client_id = ?').run(client)
  }

  open = () => [...this.#turns.values()].filter(({ state }) => state !== 'told')
}

/** They outlive the app. */
class Files {
  readonly staged = new Map<string, string>()

  readonly stage: ImHost['files']['stage'] = async ({ fileName: name, buffer }) => {
    const absPath = `/staged/${this.staged.size}-${name}`
    this.staged.set(absPath, Buffer.from(buffer).toString())
    return { kind: 'file', name, absPath, mimeType: '', discard: async () => void this.staged.delete(absPath) }
  }
}

/**
 * A warning throws, since these lives are expected to get by without one, even when they are cut
 * off.
 */
const log = { warn: (message: string, fields?: unknown) => expect.fail(`${message} ${JSON.stringify(fields)}`) }

/**
 * What a restart finds again. Whatever `live` creates itself, such as the store, the transport and
 * the mailbox, is gone with the life.
 */
interface World {
  readonly database: TestDatabase
  readonly dataKey: string
  readonly sessions: Sessions
  readonly files: Files
  readonly lastCursor: string
}

/** What the app does with messages from WeChat, from its start until all are answered. */
async function live(world: World, watch: <T extends object>(target: T) => T): Promise<'done'> {
  // Each call on a watched object counts as two steps, one before it and one after its answer. A
  // life can therefore end before something has happened, and also after it has happened but
  // before the caller knows.
  const db = watch(world.database.client)
  const sessions = watch(world.sessions)
  const transport = watch(new WechatIlinkTransport({ fetch: proxy.fetch, appVersion: '1.0.0' }, WECHAT_LOGIN))
  const store = new WechatTaskStore(db, world.dataKey)
  const files = { stage: watch(world.files).stage }
  const outside = { network: { fetch: proxy.fetch }, deleteFile: async () => {} }
  const host = { db, files, log, ...outside, t: (key: string) => key } as unknown as WechatHost
  const onMessage = (message: ImInboundMessage) => sessions.take(message)
  const about = { bindingEpoch: EPOCH, botId, ownerId: userId }
  const mailbox = createMailbox({ host, events: { onMessage }, store, transport, ...about })

  async function answerOpen() {
    // A turn found as running was cut off by the end of an earlier life, because within one life
    // it goes on to done at once. A turn found as done is not run again, only its answer is handed
    // over once more.
    for (const { message, state } of world.sessions.open()) {
      const { messageId: id, text } = message
      if (state === 'running') await mailbox.say(userId, { text: `${text}-interrupted` })
      else {
        if (state === 'waiting') {
          expect(message.attachments.map(({ absPath }) => world.files.staged.get(absPath))).toEqual([`file of ${text}`])
          await sessions.set(id, 'running')
          await sessions.set(id, 'done')
        }
        // The long runs of digits make the text too long for one message, so it has to arrive in
        // parts. readShown takes them off again: '111…1 first-one' becomes 'first-one'.
        const answer = `${'1'.repeat(3400)} ${text}-one ${'2'.repeat(3400)} ${text}-two`
        const files = [{ absPath: path.join(folder, `${text}.txt`), name: `${text}.txt` }]
        await mailbox.answer({ userId, replyTo: id, text: answer, terminal: 'done', files })
      }
      await sessions.set(id, 'told')
    }
  }

  await store.resumeTasks(EPOCH)
  // This first call is for turns left over from a killed life; the one after handOver is for the
  // messages that came in this life.
  await answerOpen()
  const { signal } = new AbortController()
  // Asks the plain client, not the watched one, so this check uses up no steps.
  while ((await readActiveBinding(world.database.client))?.syncCursor !== world.lastCursor) {
    await mailbox.receive(signal)
  }
  await mailbox.handOver(signal)
  await answerOpen()
  const sent = new AbortController()
  const delivering = mailbox.deliver(sent.signal)
  const read = new WechatTaskStore(world.database.client, world.dataKey)
  // Polls until no part is due any more. The number of rounds depends on timing, so this store
  // works on the unwatched client too and leaves the count of steps alone.
  while ((await read.findNextDue(EPOCH)) !== undefined) await new Promise((resolve) => setTimeout(resolve, 2))
  // deliver runs until it is aborted, so it is stopped only when the outbox is empty, and awaited
  // so that nothing of it is still at work afterwards.
  sent.abort()
  await delivering
  await store.endUnawaited(EPOCH)
  return 'done'
}

async function createWorld(): Promise<World> {
  server = createWechatServer()
  for (const text of ['first', 'second']) {
    server.say(text, { files: [{ name: text, bytes: Buffer.from(`file of ${text}`) }] })
    fs.writeFileSync(path.join(folder, `${text}.txt`), text)
  }
  // The repeated message and the stranger's must leave no trace: the tests expect runs of 'first'
  // and 'second' alone.
  server.repeat()
  server.say('not for you', { from: 'stranger' })
  const database = await createTestDatabase()
  const activation = { bindingEpoch: EPOCH, expectedActiveEpoch: null, initialCursor: '', now: 1 }
  await database.client.tx('wechatActivateBindingEpoch', activation)
  return { database, dataKey: createDataKey(), sessions: new Sessions(database), files: new Files(), lastCursor: 'c4' }
}

const partsOf = (text: string) => [`${text}-one`, `${text}-two`, `${text}.txt`]
const readShown = () => server.shown.map(({ text }) => text.replace(/^(\d)\1+ /, '').trim())

test('wherever the app is killed, each message runs once and its answer arrives', { timeout: 120_000 }, async () => {
  const endings = new Set<string>()
  // With 0 the very first step hangs, with 3 three steps pass and the fourth hangs. The loop ends
  // with the first number that is large enough for a life to finish.
  for (let endsAfter = 0; ; endsAfter++) {
    const world = await createWorld()
    const { watch, ended } = createLife(endsAfter)
    const outcome = await Promise.race([live(world, watch), ended])
    // The restart gets an identity function instead of a watch, so nothing can stop it. The killed
    // life stays stuck in a call that never returns.
    if (outcome === 'killed') await live(world, (target) => target)
    world.database.close()

    const shown = readShown()
    const what = `killed after step ${endsAfter}: ${shown}`
    expect(world.sessions.runs, what).toEqual(['first', 'second'])
    // A message whose turn was cut off is answered with the one interruption notice; otherwise all
    // three parts of its answer are expected.
    const expected = ['first', 'second'].flatMap((text) =>
      shown.includes(`${text}-interrupted`) ? [`${text}-interrupted`] : partsOf(text),
    )
    // The Set drops repeats but keeps the order of first arrival, so the order of the parts is
    // checked as well.
    expect([...new Set(shown)], what).toEqual(expected)
    // One part may arrive twice, when the kill falls after it was sent and before that was noted.
    // More than one would mean that finished parts are sent again.
    expect(shown.length - expected.length, what).toBeLessThanOrEqual(1)
    if (shown.length > expected.length) endings.add('twice')
    for (const text of shown) if (text.endsWith('-interrupted')) endings.add(text)
    // Comes after the checks, so the life that nobody disturbed is checked as well.
    if (outcome === 'done') break
  }
  // So the kills came everywhere: between a part and the note of it, and in the middle of a turn.
  expect([...endings].sort()).toEqual(['first-interrupted', 'second-interrupted', 'twice'])
})

test('whichever write the database is lost with, nothing is lost or done twice', { timeout: 120_000 }, async () => {
  for (let lost = 0, wasLost = true; wasLost; lost++) {
    const world = await createWorld()
    let writes = 0
    const { client } = world.database
    const tx = async (...args: Parameters<typeof client.tx>) => {
      const answer = await client.tx(...args)
      // The write is done before the error is thrown, so the caller cannot tell whether it counted
      // and has to cope with its own work being there already.
      if (writes++ === lost) throw Object.assign(new Error(args[0]), { code: 'DB_TRANSPORT_OUTCOME_UNKNOWN' })
      return answer
    }
    const database = { ...world.database, client: Object.assign(Object.create(client), { tx }) }
    await live({ ...world, database }, (target) => target)
    world.database.close()
    // If a life makes 20 writes, rounds 0 to 19 each lose one; round 20 loses none and is the
    // last.
    wasLost = writes > lost
    expect(world.sessions.runs, `lost with write ${lost}`).toEqual(['first', 'second'])
    // Compared without a Set: here the app lives on, so each part has to arrive exactly once.
    expect(readShown(), `lost with write ${lost}`).toEqual([...partsOf('first'), ...partsOf('second')])
  }
})

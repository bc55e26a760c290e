/*
 * Plays the whole way of a message, from receiving it to the delivered answer, and breaks it off
 * at one step after another. `live` is one life of the app: it finishes what an earlier life left,
 * receives, runs the tasks and delivers. The database, the sessions and the files belong to a
 * `World` that outlasts it, so a second life can go on where the first was killed. The other test
 * keeps the app alive and lets the outcome of one write after another get lost.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ServiceProxy, startServiceProxy } from '../../../foundation/network/serviceProxy.testing'
import { createTestDatabase, type TestDatabase } from '../../../localDb/testing/testDatabase'
import { createWechatServer, WECHAT_HOSTS, WECHAT_LOGIN, type WechatServer } from '../../testing/wechatServer'
import { WechatIlinkTransport } from '../ilink/transport'
import { createLife } from '../lives.testing'
import { createDataKey } from './contextToken'
import { deliverDueChunks } from './delivery'
import { receiveUpdates } from './receive'
import { createReplyChunks } from './replyChunks'
import { parseTaskPayload } from './taskPayload'
import { readActiveBinding, WechatTaskStore } from './taskStore'

let server: WechatServer
let proxy: ServiceProxy
beforeAll(async () => {
  // Looks `server` up at each call, because each world puts a new one in its place while the proxy
  // stays.
  const service = (...args: Parameters<WechatServer['service']>) => server.service(...args)
  proxy = await startServiceProxy(Object.fromEntries(WECHAT_HOSTS.map((host) => [host, service])))
})
afterAll(() => proxy.close())

const EPOCH = 'epoch-1'
const PICTURE = Buffer.from('a picture')

/** Sessions as the app has them: an id counts once, and a turn that the app died in is over. */
class Sessions {
  /**
   * The texts of the turns that were really begun, in order; a message that ran twice would be
   * here twice.
   */
  readonly runs: string[] = []
  readonly #turns = new Map<string, { readonly text: string; state: 'waiting' | 'running' | 'done' }>()

  async enqueue(id: string, text: string): Promise<void> {
    if (!this.#turns.has(id)) this.#turns.set(id, { text, state: 'waiting' })
  }

  async begin(id: string): Promise<void> {
    const turn = this.#turns.get(id)
    // A turn that is running or done isn't begun again, so finishing a task a second time adds no
    // run.
    if (turn?.state !== 'waiting') return
    turn.state = 'running'
    this.runs.push(turn.text)
  }

  /** `wasCut`: by a life of the app that has ended. */
  async end(id: string, wasCut: boolean): Promise<{ readonly text: string; readonly wasInterrupted: boolean }> {
    const turn = this.#turns.get(id)
    if (!turn) throw new Error('a message was taken that no session has')
    // A turn that was done before the kill isn't interrupted: its full answer is made again from
    // the text.
    const wasInterrupted = turn.state === 'running' && wasCut
    turn.state = 'done'
    return { text: turn.text, wasInterrupted }
  }

  isRunning = (id: string) => this.#turns.get(id)?.state === 'running'
}

/** They outlive the app. */
class Files {
  readonly staged = new Map<string, string>()

  readonly stage = async ({ fileName, bytes }: { readonly fileName: string; readonly bytes: Uint8Array }) => {
    const absPath = `/staged/${this.staged.size}-${fileName}`
    this.staged.set(absPath, Buffer.from(bytes).toString())
    return { absPath, mimeType: 'text/plain', discard: async () => this.staged.delete(absPath) }
  }
}

/**
 * A warning fails the test, since nothing here should be refused or left out.
 */
const log = { warn: (message: string, fields?: unknown) => expect.fail(`${message} ${JSON.stringify(fields)}`) }

interface World {
  readonly database: TestDatabase
  readonly dataKey: string
  readonly sessions: Sessions
  readonly files: Files
  readonly lastCursor: string
}

/** What the app does with messages from WeChat, from its start until all are answered. */
async function live(world: World, watch: <T extends object>(target: T) => T): Promise<'done'> {
  // What goes through `watch` is where a life can be cut off: calls to the database, the sessions,
  // the transport and the staging of files.
  const db = watch(world.database.client)
  const sessions = watch(world.sessions)
  const client = { fetch: proxy.fetch, appVersion: '1.0.0' }
  const transport = watch(new WechatIlinkTransport(client, WECHAT_LOGIN))
  const store = new WechatTaskStore(db, world.dataKey)
  const signal = new AbortController().signal

  async function finish(taskId: string, wasCut: boolean) {
    // A turn that was cut off is only ended, not begun anew, and its answer is the note of the
    // interruption.
    if (!wasCut) await sessions.begin(taskId)
    const { text, wasInterrupted } = await sessions.end(taskId, wasCut)
    // The long runs of digits make the answer too long for one message, so "-one" and "-two" are
    // expected as separate parts.
    const answer = `${'1'.repeat(3400)} ${text}-one ${'2'.repeat(3400)} ${text}-two`
    const reply = wasInterrupted
      ? { kind: 'interrupted' as const, text: `${text}-interrupted` }
      : { kind: 'final' as const, text: answer, mediaAbsPaths: [`/${text}.png`] }
    const outbox = createReplyChunks(reply, { nothing: '-', cut: '…' })
    expect(await store.commitTerminal({ bindingEpoch: EPOCH, taskId, now: Date.now(), outbox })).toEqual({
      committed: true,
    })
  }

  // What earlier lives accepted but didn't answer comes first. `isRunning` is asked of the
  // unwatched sessions, so the question is no step of its own.
  for (const { id } of await store.resumeTasks(EPOCH)) {
    const wasCut = world.sessions.isRunning(id)
    await finish(id, wasCut)
  }
  const receiving = {
    ...{ store, transport, fetch: proxy.fetch, ownerId: WECHAT_LOGIN.userId, busyText: 'Later', log },
    findSession: async () => ({ sessionId: 's', conversationEpoch: 0 }),
    stage: watch(world.files).stage,
  }
  for (;;) {
    const binding = await readActiveBinding(db)
    if (!binding) throw new Error('nobody has logged in')
    // The cursor is in the database, so a second life receives only what the first hadn't stored.
    if (binding.syncCursor === world.lastCursor) break
    expect(await receiveUpdates(receiving, binding, signal)).toBe(true)
  }
  for (;;) {
    const task = await store.leaseNextTask({ bindingEpoch: EPOCH, now: Date.now() })
    if (!task) break
    const { text, attachments } = parseTaskPayload(task.payloadJson)
    expect(attachments.map(({ absPath }) => world.files.staged.get(absPath))).toEqual([`file of ${text}`])
    // The session has to know the message before the task counts as accepted. A kill in between
    // only repeats `enqueue`, which ignores a known id; the other way round, `end` would meet an
    // id that no session has.
    await sessions.enqueue(task.id, text)
    expect(await store.markAccepted(EPOCH, task.id)).toBe(true)
    await finish(task.id, world.sessions.isRunning(task.id))
  }
  const delivery = {
    store,
    transport,
    readFile: async (file: string) => ({ bytes: PICTURE, fileName: file.slice(1), kind: 'file' as const }),
    describeMissing: (name: string) => `without ${name}`,
    log,
  }
  // Goes on until a pass sends nothing.
  while (await deliverDueChunks(delivery, EPOCH, signal));
  return 'done'
}

async function createWorld(): Promise<World> {
  server = createWechatServer()
  for (const text of ['first', 'second']) {
    server.say(text, { files: [{ name: text, bytes: Buffer.from(`file of ${text}`) }] })
  }
  // Neither the repetition nor the stranger's message may lead to a run.
  server.repeat()
  server.say('not for you', { from: 'stranger' })
  const database = await createTestDatabase()
  const activation = { bindingEpoch: EPOCH, expectedActiveEpoch: null, initialCursor: '', now: 1 }
  await database.client.tx('wechatActivateBindingEpoch', activation)
  return { database, dataKey: createDataKey(), sessions: new Sessions(), files: new Files(), lastCursor: 'c4' }
}

const partsOf = (text: string) => [`${text}-one`, `${text}-two`, `${text}.png`]
/**
 * Takes the run of one digit off the front, which leaves "first-one" of a part with 3400 times
 * "1".
 */
const readShown = () => server.shown.map(({ text }) => text.replace(/^(\d)\1+ /, '').trim())

test('wherever the app is killed, each message runs once and its answer arrives', { timeout: 120_000 }, async () => {
  const endings = new Set<string>()
  // Each round kills one step later, until a life gets through without being killed.
  for (let endsAfter = 0; ; endsAfter++) {
    const world = await createWorld()
    const { watch, ended } = createLife(endsAfter)
    const outcome = await Promise.race([live(world, watch), ended])
    // The second life has the same world and nothing that could end it.
    if (outcome === 'killed') await live(world, (target) => target)
    world.database.close()

    const shown = readShown()
    const what = `killed after step ${endsAfter}: ${shown}`
    expect(world.sessions.runs, what).toEqual(['first', 'second'])
    const expected = ['first', 'second'].flatMap((text) =>
      shown.includes(`${text}-interrupted`) ? [`${text}-interrupted`] : partsOf(text),
    )
    expect([...new Set(shown)], what).toEqual(expected)
    // One part may arrive twice: when the kill falls between sending it and marking it as sent,
    // the next life can't know that it arrived.
    expect(shown.length - expected.length, what).toBeLessThanOrEqual(1)
    if (shown.length > expected.length) endings.add('twice')
    for (const text of shown) if (text.endsWith('-interrupted')) endings.add(text)
    if (outcome === 'done') break
  }
  // So the kills came everywhere: between a part and the note of it, and in the middle of a turn.
  expect([...endings].sort()).toEqual(['first-interrupted', 'second-interrupted', 'twice'])
})

test('whichever write the database is lost with, nothing is lost or done twice', { timeout: 120_000 }, async () => {
  // The last round has fewer writes than `lost`, so it runs undisturbed and ends the loop.
  for (let lost = 0, wasLost = true; wasLost; lost++) {
    const world = await createWorld()
    let writes = 0
    const { client } = world.database
    const tx = async (...args: Parameters<typeof client.tx>) => {
      const answer = await client.tx(...args)
      // Thrown after the write has been done: the database has it, but the caller can't tell. With
      // `lost` at 2, two calls answer as usual and the third throws.
      if (writes++ === lost) throw Object.assign(new Error(args[0]), { code: 'DB_TRANSPORT_OUTCOME_UNKNOWN' })
      return answer
    }
    // Only `tx` is replaced; the rest comes from the real client.
    const database = { ...world.database, client: Object.assign(Object.create(client), { tx }) }
    await live({ ...world, database }, (target) => target)
    world.database.close()
    wasLost = writes > lost
    expect(world.sessions.runs, `lost with write ${lost}`).toEqual(['first', 'second'])
    // No part may come twice here, unlike after a kill, because the app lives on and can find out
    // what became of the write.
    expect(readShown(), `lost with write ${lost}`).toEqual([...partsOf('first'), ...partsOf('second')])
  }
})

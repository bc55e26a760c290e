/*
 * Drives the transport, and the client on top of it, with a fake worker whose replies, errors and
 * exits the tests send by hand. This fixes the moment at which a worker is lost or a place becomes
 * free, so the tests can tell requests that were sent from those that still waited. `beforeEach`
 * makes a new transport for each test, and every worker that its factory makes is added to
 * `workers`.
 */
import { EventEmitter } from 'node:events'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runAsBackgroundDbWork } from './background'
import type { DbRequest } from './databaseWorker'
import { createWorkerDbClient, DbErrorBoundary } from './dbClient'
import { MAX_REQUESTS_IN_FLIGHT } from './limits'
import { evaluateRpcTimeout, type WorkerLike, WorkerThreadTransport } from './transport'

/**
 * Keeps what was posted in the order of arrival and answers nothing by itself. `answer` takes a
 * position in `received`, not a request id, and sends that position back as the result, so a
 * result of 2 shows that the third posted request was answered.
 */
class FakeWorker extends EventEmitter implements WorkerLike {
  readonly received: DbRequest[] = []
  terminated = false
  postMessage(message: unknown) {
    this.received.push(message as DbRequest)
  }
  async terminate() {
    this.terminated = true
    // Ending a thread on purpose brings an "exit" as well, which the transport must not take for a
    // loss.
    this.emit('exit', 1)
  }
  answer(index: number) {
    this.emit('message', { id: this.received[index]?.id, result: index })
  }
}

const NOT_SENT = { code: 'DB_TRANSPORT_NOT_SENT' }
const UNKNOWN = { code: 'DB_TRANSPORT_OUTCOME_UNKNOWN' }
const silent = () => undefined
const logger = { debug: silent, info: silent, warn: silent, error: silent, fatal: silent }

let workers: FakeWorker[]
let transport: WorkerThreadTransport
/**
 * The newest worker: after a restart this is the replacement, so a test that still needs the old
 * one has to keep it beforehand.
 */
const worker = () => workers.at(-1) as FakeWorker
beforeEach(() => {
  workers = []
  transport = new WorkerThreadTransport(() => {
    workers.push(new FakeWorker())
    return worker()
  })
})
afterEach(() => vi.useRealTimers())

/** How each request ended, in order: its result or its error. */
const settle = async (requests: Promise<unknown>[]) =>
  (await Promise.allSettled(requests)).map((end) => (end.status === 'fulfilled' ? end.value : end.reason))

test('what the user waits for goes before background work, which holds one place at most', async () => {
  const sent = (name: string) => void transport.send('query', name)
  for (const name of ['b1', 'b2', 'b3']) runAsBackgroundDbWork(() => sent(name))
  for (let index = 1; index <= MAX_REQUESTS_IN_FLIGHT; index++) sent(`f${index}`)
  const names = () => worker().received.map((request) => request.args)
  expect(names()).toHaveLength(MAX_REQUESTS_IN_FLIGHT)
  expect(names()).not.toContain('b2')
  // b1 took the first place and f1 onwards the others, so the last f waits beside b2 and b3.
  // Answering b1 frees a place for either kind, and the waiting f gets it. Only the next free
  // place goes to b2.
  worker().answer(0)
  expect(names().at(-1)).toBe(`f${MAX_REQUESTS_IN_FLIGHT}`)
  worker().answer(1)
  expect(names().at(-1)).toBe('b2')
})

test('with a lost worker a read runs again, a write that may have been applied does not, and one worker is replaced', async () => {
  const reopen = vi.fn(async () => null)
  const client = createWorkerDbClient(transport, new DbErrorBoundary(logger), reopen)
  const write = () => client.exec('DELETE FROM messages')
  // These writes and the read fill all places, so the last write is still waiting when the worker
  // is lost. It was never sent and may therefore run again, unlike the writes before it.
  const inFlight = Array.from({ length: MAX_REQUESTS_IN_FLIGHT - 1 }, write)
  const ends = settle([...inFlight, client.query('SELECT 1'), write()])
  const first = worker()
  first.emit('error', new Error('out of memory'))
  // The second event of the same end must not start another replacement.
  first.emit('exit', 1)
  expect(workers).toHaveLength(2)
  // The replacement's first request is a probe of the client's own. The repeated read and the
  // unsent write follow at positions 1 and 2, which are also their results.
  worker().answer(0)
  await vi.waitFor(() => expect(worker().received).toHaveLength(3))
  for (const index of [1, 2]) worker().answer(index)
  const answers = await ends
  expect(answers[0]).toMatchObject({ ...UNKNOWN, message: 'out of memory' })
  expect(answers.slice(inFlight.length)).toEqual([1, 2])

  const last = write()
  // The replacement is lost as well. No third worker is started, and later requests fail as not
  // sent.
  worker().emit('exit', 7)
  await expect(last).rejects.toMatchObject({ ...UNKNOWN, message: 'db worker exited with code 7' })
  await expect(client.query('SELECT 1')).rejects.toMatchObject(NOT_SENT)
  expect(workers).toHaveLength(2)
  expect(reopen).toHaveBeenCalledOnce()
})

test('a new worker that can not open the file is no replacement: the database is looked at', async () => {
  const sound = new WorkerThreadTransport(() => {
    workers.push(new FakeWorker())
    return worker()
  })
  const reopen = vi.fn(async () => sound)
  const client = createWorkerDbClient(transport, new DbErrorBoundary(logger), reopen)
  const read = client.query('SELECT 1')
  const soundWorker = worker()
  // Worker 0 belongs to the shared transport and worker 1 to `sound`, which was made before the
  // loss, so the replacement is worker 2.
  const replacement = () => workers[2] as FakeWorker
  workers[0]?.emit('exit', 1)
  const [probe] = replacement().received
  replacement().emit('message', { id: probe?.id, error: { message: 'no migrations', code: 'INIT_FAILED' } })
  await vi.waitFor(() => expect(soundWorker.received).toHaveLength(1))
  soundWorker.answer(0)
  expect(await read).toBe(0)
  expect(reopen).toHaveBeenCalledOnce()
})

test('closing says goodbye only when nothing is under way, and is no loss of the worker', async () => {
  const terminated = vi.fn()
  transport.onTerminated(terminated)
  const pending = transport.send('query')
  const closed = transport.close()
  await expect(pending).rejects.toMatchObject({ ...UNKNOWN, message: 'db worker transport closed' })
  await closed
  // No "closeDb" was posted, since the query was still unanswered.
  expect(worker().received.map((request) => request.op)).toEqual(['query'])

  // Shares the fake worker of the first transport, so its "closeDb" is the second request there,
  // at position 1. The first transport hears that answer too and ignores it, as nothing is pending
  // there any more.
  const idle = new WorkerThreadTransport(() => worker())
  idle.onTerminated(terminated)
  const quiet = idle.close()
  expect(worker().received.at(-1)?.op).toBe('closeDb')
  worker().answer(1)
  await quiet
  await expect(idle.send('query')).rejects.toMatchObject({ ...NOT_SENT, message: 'db worker transport is closed' })
  expect(terminated).not.toHaveBeenCalled()
})

test('a request that waits too long never reaches the worker', async () => {
  // Has to come before the requests, since the timer of a waiting one is set within `send`.
  vi.useFakeTimers()
  const requests = Array.from({ length: MAX_REQUESTS_IN_FLIGHT + 1 }, () => transport.send('query'))
  const late = expect(requests.at(-1)).rejects.toMatchObject({
    ...NOT_SENT,
    message: expect.stringMatching(/^db worker RPC queue timeout: op="query" id=\d+ exceeded 60s total budget$/),
  })
  await vi.advanceTimersByTimeAsync(60_000)
  await late
  // The freed place must not bring out the request that has already been given up.
  worker().answer(0)
  expect(worker().received).toHaveLength(MAX_REQUESTS_IN_FLIGHT)
  // A machine that slept, or a clock that was set back, is no wait.
  expect(evaluateRpcTimeout(0, 3_600_000, 60_000)).toBe('rearm')
  expect(evaluateRpcTimeout(1_000_000, 0, 60_000)).toBe('rearm')
})

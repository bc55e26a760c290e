/*
 * Drives the session host through its public calls, with a scripted agent, a clock that moves only
 * when told and a map in place of the database. Lifecycle hooks write what they hear into one list
 * of steps, so a test can check both that something happened and in which order. Faults are put on
 * single handles while a test runs, which is why it matters which handle is the newest when a
 * fault is set.
 */
import { expect, test, vi } from 'vitest'
import { createSessionHost, type SessionHostCreateOptions, type SessionMetaStore } from '..'
import { ABORTED_START_LIMIT_MS, AGENT_REST_MS, MAX_RESTING_AGENTS } from '../limits'
import { done, FakeAgent, type FakeAgentScript, say } from '../testing/fakeAgent'
import { FakeClock, settled } from '../testing/fakeClock'
import type { CodexThreadClaim } from '../types'

const options: SessionHostCreateOptions = {
  id: 's1',
  agentKind: 'claude-code',
  workingDir: '/work',
  model: 'fake-model',
  effort: null,
  permissionMode: 'ask',
}
const hello = { type: 'user', content: 'Hello' } as const
const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }

/**
 * Each test gets its own host, agent and storage. Only the log is shared, and nothing is asserted
 * on it.
 */
function createHost(script: FakeAgentScript = {}) {
  const agent = new FakeAgent(script)
  const stored = new Map<string, string>()
  const storage: SessionMetaStore = {
    get: async (id) => ({ workDir: '/work', agentKind: 'claude-code', sdkSessionId: stored.get(id) ?? null }),
    update: async (id, { sdkSessionId }) => void stored.set(id, sdkSessionId),
    // Answers true only if the expected id was stored and is now gone, as a real compare-and-clear
    // would.
    compareAndClearSdkSessionId: async (id, expected) => stored.get(id) === expected && stored.delete(id),
  }
  const clock = new FakeClock()
  const host = createSessionHost({ adapters: [agent], storage, logger: log, clock })
  const steps: string[] = []
  host.addLifecycleHooks({
    onStartSucceeded: (id) => void steps.push(`started ${id}`),
    onStartFailed: ({ stage, runtimeMayBeAlive }) => void steps.push(`failed ${stage} ${runtimeMayBeAlive}`),
    onStartCleanupSucceeded: (id) => void steps.push(`cleaned ${id}`),
    onClose: (id, _, reason) => void steps.push(`closed ${id} ${reason}`),
  })
  return { host, agent, clock, stored, storage, steps }
}

test('callers of one id share one creation and one live session', async () => {
  // The script lets the first start fail and the next one work.
  const { host, agent, steps } = createHost({ starts: ['no binary'] })
  const both = await Promise.allSettled([host.createSession(options), host.createSession(options)])
  expect(both.map((result) => result.status)).toEqual(['rejected', 'rejected'])
  const [first, second] = await Promise.all([host.createSession(options), host.createSession(options)])
  expect(first).toBe(second)
  expect(await host.createSession(options)).toBe(first)
  // One failure step for two rejected callers shows that they shared the creation. It ends in
  // false because no handle had come that could still be alive.
  expect([agent.handles.length, steps]).toEqual([1, ['failed start false', 'started s1']])
})

test('a session whose agent died is built anew and resumes the conversation', async () => {
  const { host, agent, steps } = createHost({ turns: [[say('Hi')], [done()]] })
  const heard: string[] = []
  // Registered before any session exists, so it also listens to the second session, and heard
  // holds the events of both.
  host.onSession((session) => session.onEvent((event) => heard.push(event.type)))
  const first = await host.createSession(options)
  await first.send(hello)
  const conversation = agent.handle.requestSessionId
  agent.handle.die()
  await settled()
  const second = await host.createSession(options)
  await second.send(hello)
  await settled()
  expect(second.instanceId).not.toBe(first.instanceId)
  expect(agent.handle.startOptions.resumeSessionId).toBe(conversation)
  // The text and the error come from the first agent, whose turn was broken off by its death. The
  // done comes from the second.
  expect(heard).toEqual(['text', 'error', 'done'])
  expect(steps).toEqual(['started s1', 'closed s1 unexpected', 'started s1'])
})

test('a session that is being closed is never handed out, also after a failed close', async () => {
  const { host, agent } = createHost()
  const first = await host.createSession(options)
  // The session stays in the host after this failed close. The creation that follows has to close
  // it first, meets the same fault and is rejected with it.
  agent.handle.faults.close = () => Promise.reject(new Error('still alive'))
  await expect(host.closeSession('s1')).rejects.toThrow('still alive')
  await expect(host.createSession(options)).rejects.toThrow('still alive')
  agent.handle.faults.close = undefined
  // This close is under way when the creation begins, which must wait for it or close again, but
  // not hand out the old session.
  void first.close()
  const second = await host.createSession(options)
  expect([second === first, host.getSession('s1') === second]).toEqual([false, true])
})

test('the agent of a failed start blocks its session until it is closed', async () => {
  const { host, agent, storage, steps } = createHost()
  const { update } = storage
  // Replaced on the object that the host already holds, so the host sees it. The fault is set in
  // here because the handle exists only once the start has got as far as storing its id.
  storage.update = async () => {
    agent.handle.faults.close = () => Promise.reject(new Error('still alive'))
    throw new Error('database is locked')
  }
  await expect(host.createSession(options)).rejects.toThrow('database is locked')
  storage.update = update
  // The leftover handle is tried again before anything is started. That is why there is still one
  // handle afterwards, and why this attempt adds no second failure step.
  await expect(host.createSession(options)).rejects.toThrow('still alive')
  expect(agent.handles).toHaveLength(1)
  agent.handle.faults.close = undefined
  await host.createSession(options)
  await settled()
  expect(steps).toEqual(['failed storage true', 'cleaned s1', 'started s1'])
})

test.each([
  ['a refresh that the user overtakes', ['runtime-refresh', 'requested'], 'requested'],
  ['a stop that a refresh follows', ['requested', 'runtime-refresh'], 'requested'],
] as const)('the reason of a close: %s', async (_, [first, second], reason) => {
  const { host, agent, steps } = createHost()
  const session = await host.createSession(options)
  await session.send(hello)
  // The turn is still running, so the close is put off and only its reason is recorded.
  expect(await host.closeSessionIfCurrent(session, first, { afterCurrentTurn: true })).toBe('deferred')
  // Without afterCurrentTurn the session closes at once. In the first row the user's reason
  // replaces the refresh; in the second the refresh leaves the user's reason alone.
  expect(await host.closeSessionIfCurrent(session, second)).toBe('closed')
  await settled()
  expect(steps).toEqual(['started s1', `closed s1 ${reason}`])
  const next = await host.createSession(options)
  // The old session is no longer the current one of its id, so the call must not touch its
  // successor.
  expect(await host.closeSessionIfCurrent(session)).toBeUndefined()
  expect([host.getSession('s1') === next, agent.handles.length]).toEqual([true, 2])
})

test("the agent's own session id is stored as it changes, but never one it no longer knows", async () => {
  const { host, agent, stored } = createHost({ turns: [[say('Hi')]] })
  // Stored before the creation, so the host finds it there and passes it on for resuming.
  stored.set('s1', 'lost')
  const session = await host.createSession(options)
  const { startOptions } = agent.handle
  expect(startOptions.resumeSessionId).toBe('lost')
  expect(await startOptions.onInvalidResumeSession?.('lost')).toBe(true)
  await session.send(hello)
  await settled()
  // The events of this turn must not bring the forgotten id back into storage.
  expect(stored.get('s1')).toBeUndefined()
  agent.handle.requestSessionId = 'new'
  agent.handle.emit(say('again'))
  await settled()
  expect(stored.get('s1')).toBe('new')
  agent.handle.requestSessionId = 'lost'
  agent.handle.emit(say('a late echo'))
  await settled()
  // The late echo was ignored and "new" is stored, so the compare finds another id and clears
  // nothing.
  expect(await startOptions.onInvalidResumeSession?.('lost')).toBe(false)
  expect(stored.get('s1')).toBe('new')
})

test('a remote conversation keeps its stored id until a turn of the new one succeeds', async () => {
  const { host, agent, stored } = createHost()
  stored.set('s1', 'old')
  const session = await host.createSession({ ...options, remoteHostId: 'h1' })
  // The agent has begun a conversation other than the stored one. Its text alone doesn't prove
  // that the turn will succeed, so "old" has to survive until the done event.
  agent.handle.requestSessionId = 'new'
  await session.send(hello)
  agent.handle.emit(say('Hi'))
  await settled()
  expect(stored.get('s1')).toBe('old')
  agent.handle.emit(done())
  await settled()
  expect(stored.get('s1')).toBe('new')
})

test('a Codex thread belongs to one live task of its machine', async () => {
  const { host, agent } = createHost()
  for (const id of ['s1', 's2']) await host.createSession({ ...options, id })
  // Same thread name, other machine: s3 runs on the host h1, so its claim on t1 below doesn't
  // collide with that of s1.
  await host.createSession({ ...options, id: 's3', remoteHostId: 'h1' })
  const claim = (sessionId: string, threadId: string): CodexThreadClaim => {
    const started = agent.handles.find(({ id }) => id === sessionId)?.startOptions
    if (!started?.claimCodexThread) throw new Error('an agent can claim no thread')
    return started.claimCodexThread(threadId)
  }
  const first = claim('s1', 't1')
  expect(() => claim('s2', 't1')).toThrow('Codex thread t1 is already active in another Marnu task.')
  claim('s3', 't1')
  // Moving gives t1 up, so s2 can take it. From then on s1 can't move back until s2 lets it go.
  first.moveTo('t2')
  const second = claim('s2', 't1')
  expect(() => first.moveTo('t1')).toThrow('already active')
  second.release()
  first.moveTo('t1')
  // A second release of the same claim must do nothing. By now t1 belongs to s1 again, and the
  // next line checks that it still does.
  second.release()
  expect(() => claim('s2', 't1')).toThrow('already active')
  expect(() => second.moveTo('t3')).toThrow('Codex thread claim was already released')
})

test('of many agents at rest those unused for longest are let go, and the next message brings them back', async () => {
  const { host, agent, clock } = createHost()
  // Ten sessions where six may rest. Creation order is also the order of last use, so s3 is the
  // oldest of those without work.
  const ids = Array.from({ length: MAX_RESTING_AGENTS + 4 }, (_, index) => `s${index}`)
  for (const id of ids) await host.createSession({ ...options, id })
  const handleOf = (id: string) => agent.handles.find((handle) => handle.id === id)
  // Three kinds of work keep an agent from resting: a running turn in s0, a background task in s1
  // and a question without an answer in s2.
  await host.getSession('s0')?.send(hello)
  const background = handleOf('s1')
  if (background) background.backgroundTask = true
  const question = { kind: 'ask_user_question', requestId: 'q', questions: [] } as const
  host.getSession('s2')?.setInteractionListener(() => new Promise(() => {}))
  void handleOf('s2')?.ask(question)
  await clock.advance(AGENT_REST_MS)
  // Three are at work; of the seven others one is too many.
  expect(ids.filter((id) => !host.getSession(id))).toEqual(['s3'])
  // Now s0 rests as well, which makes seven with s4 to s9. Its done event counts as use, so s4 is
  // the one unused for longest.
  handleOf('s0')?.emit(done())
  await clock.advance(2 * AGENT_REST_MS)
  expect(ids.filter((id) => !host.getSession(id))).toEqual(['s3', 's4'])
  const again = await host.createSession({ ...options, id: 's3' })
  expect(again.isTurnRunning()).toBe(false)
})

test('a start that hangs keeps no session open at the end, and is told to give up', async () => {
  const { host, agent, clock } = createHost()
  await host.createSession(options)
  const start = agent.startSession.bind(agent)
  let signal: AbortSignal | undefined
  // Records the signal and then never goes on, like a start that doesn't heed its abort.
  agent.startSession = async (given) => {
    signal = given.signal
    await new Promise(() => {})
    return start(given)
  }
  void host.createSession({ ...options, id: 's2' })
  await settled()
  const ended = host.shutdown({ reason: 'app-quit' })
  await settled()
  // The live session is closed and the start is told to stop before the clock has moved at all.
  expect([agent.handle.calls, signal?.aborted]).toEqual([['close app-quit'], true])
  // Only the time limit ends the wait for the hanging start, which isn't counted as a failed
  // session.
  await clock.advance(ABORTED_START_LIMIT_MS)
  expect(await ended).toEqual({ sessionFailures: [] })
})

test('a shutdown ends every session, also one that is just being started', async () => {
  const { host, agent } = createHost()
  await host.createSession(options)
  // Set before s2 is started, while the newest handle is still that of s1, so only s1 fails to
  // close.
  agent.handle.faults.close = () => Promise.reject(new Error('still alive'))
  // The expectation is attached at once, so the rejection has a handler when it comes during the
  // shutdown.
  const late = expect(host.createSession({ ...options, id: 's2' })).rejects.toThrow('shutting down')
  expect(await host.shutdown({ reason: 'app-quit' })).toEqual({ sessionFailures: [{ agentKind: 'claude-code' }] })
  await late
  await expect(host.createSession({ ...options, id: 's3' })).rejects.toThrow('shutting down')
  // The agent of s2 did come up, but too late to become a session. It was closed as a failed
  // start, hence the other reason.
  expect(agent.handles.map((handle) => handle.calls)).toEqual([['close app-quit'], ['close navigation']])
})

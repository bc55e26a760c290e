import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, test, vi } from 'vitest'
import { MANUAL_ABORT_RECOVERY_GRACE_MS, TERMINAL_ERROR_DRAIN_GRACE_MS } from '../limits'
import {
  done,
  endTool,
  FakeAgent,
  type FakeAgentScript,
  type FakeEvent,
  fail,
  say,
  useTool,
} from '../testing/fakeAgent'
import { FakeClock, settled } from '../testing/fakeClock'
import { Session, type SessionOptions } from './session'
import type { ToolLoopDetection } from './turnControl'

const STALL_MS = 100_000
const hello = { type: 'user', content: 'Hello' } as const
const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }

async function openSession(script: FakeAgentScript = {}, options: Partial<SessionOptions> = {}) {
  const agent = new FakeAgent(script)
  const handle = await agent.startSession({
    sessionId: 's1',
    sessionInstanceId: 'i1',
    workingDir: '/work',
    model: 'fake-model',
    effort: null,
    permissionMode: 'ask',
  })
  const clock = new FakeClock()
  const session = new Session({
    id: 's1',
    instanceId: 'i1',
    workDir: '/work',
    handle,
    capabilities: agent.capabilities,
    logger: log,
    clock,
    turnStallMs: STALL_MS,
    permissionMode: 'ask',
    ...options,
  })
  const events: SessionEvent[] = []
  session.onEvent((event) => events.push(event))
  session.start()
  /** What the listeners heard, as "generation type detail". */
  const heard = () => events.map((event) => [event.sessionTurnGeneration, event.type, detailOf(event)].join(' ').trim())
  return { session, handle, clock, events, heard }
}

function detailOf(event: SessionEvent): string | undefined {
  if (event.type === 'text') return event.data.text
  if (event.type === 'done') return event.data.status
  if (event.type === 'status') return event.data.isRunning ? 'working' : 'at rest'
  return event.type === 'error' ? (event.data.reason ?? event.data.message) : undefined
}

const background = (event: FakeEvent): FakeEvent => ({ ...event, turnScope: 'background' })
const notice: FakeEvent = { type: 'error', data: { message: 'retrying', isTerminal: false } }

test.each<[string, FakeEvent[], string[]]>([
  ['an answer', [say('Hi'), done()], ['1 text Hi', '1 done completed']],
  ['a second terminal event', [fail('broken'), done(), done()], ['1 error broken']],
  ['a notice does not end the turn', [notice, done()], ['1 error retrying', '1 done completed']],
  ['background work does not end it', [background(done()), done()], ['1 done completed', '1 done completed']],
])('a turn reaches the listeners with one terminal event: %s', async (_, turn, expected) => {
  const { session, heard } = await openSession({ turns: [turn] })
  const heardAtAcceptance = vi.fn()
  await session.send(hello, { onAccepted: (generation) => heardAtAcceptance(generation, heard().length) })
  await settled()
  expect(heardAtAcceptance).toHaveBeenCalledExactlyOnceWith(1, 0)
  expect(heard()).toEqual(expected)
  expect(session.isTurnRunning()).toBe(false)
})

test('only one send at a time, and none while a turn runs', async () => {
  const { session, handle, heard } = await openSession()
  const first = session.send(hello)
  await expect(session.send(hello)).rejects.toMatchObject({ code: 'SESSION_RUNNING' })
  await first
  await expect(session.send(hello)).rejects.toMatchObject({ code: 'SESSION_RUNNING' })
  handle.emit(done())
  await settled()
  await session.send(hello)
  handle.emit(done())
  await settled()
  expect(heard()).toEqual(['1 done completed', '2 done completed'])
  expect(handle.messages).toHaveLength(2)
})

test('the end of a turn may send the next input, however short the turn was', async () => {
  const { session, heard } = await openSession({ turns: [[done()], [done()]] })
  let next: Promise<void> | undefined
  session.onEvent(() => {
    next ??= session.send(hello)
  })
  await session.send(hello)
  await next
  await settled()
  expect(heard()).toEqual(['1 done completed', '2 done completed'])
})

test('a send that fails leaves no trace but the news of other work, and the next one works', async () => {
  const { session, handle, heard } = await openSession({ turns: [{ refusal: 'no quota' }, [done()]] })
  const accepted = vi.fn()
  await expect(session.send(hello, { onAccepted: accepted })).rejects.toThrow('no quota')
  await expect(session.send(hello, { signal: AbortSignal.abort() })).rejects.toMatchObject({ name: 'AbortError' })

  handle.faults.send = () => new Promise(() => {})
  const cancelled = new AbortController()
  const waiting = session.send(hello, { onAccepted: accepted, signal: cancelled.signal })
  await settled()
  // The agent reports on an input that it then gives back.
  handle.emit({ type: 'status', data: { status: 'Starting', isRunning: true } }, fail('given back'))
  // A command of an earlier turn ends with the process that was to take the input.
  const task = { agentKind: 'claude-code', taskId: 'a1', status: 'stopped' } as const
  handle.emit({ type: 'agent_task_update', data: task })
  cancelled.abort()
  await expect(waiting).rejects.toMatchObject({ name: 'AbortError' })

  expect([session.getStatus(), session.isTurnRunning(), accepted.mock.calls, heard()]).toEqual([
    'active',
    false,
    [],
    ['2 agent_task_update'],
  ])
  handle.faults.send = undefined
  await session.send(hello)
  await settled()
  expect(heard().slice(1)).toEqual([`${session.getTurnGeneration()} done completed`])
})

test('what is left of a failed turn does not end the next one', async () => {
  const { session, handle, heard } = await openSession()
  await session.send(hello)
  let next: Promise<void> | undefined
  session.onEvent((event) => {
    if (event.type === 'error') next = session.send(hello)
  })
  handle.emit(fail('broken'), done(), done())
  await settled()
  await next
  expect(session.isTurnRunning()).toBe(true)
  handle.emit(say('Hi'), done())
  await settled()
  expect(heard()).toEqual(['1 error broken', '2 text Hi', '2 done completed'])
})

test('an agent that is stopped in the middle of a word does not seem to work for ever', async () => {
  const { session, handle, heard } = await openSession()
  await session.send(hello)
  handle.emit(fail('broken'), { type: 'status', data: { status: 'Working', isRunning: true } })
  await settled()
  expect(heard()).toEqual(['1 error broken', '1 status at rest'])
})

test('a turn that the agent begins by itself has a generation and an end of its own', async () => {
  const { session, handle, heard } = await openSession({ turns: [[done()]] })
  await session.send(hello)
  await settled()
  handle.emit(say('The tests are through'))
  await settled()
  await expect(session.send(hello)).rejects.toMatchObject({ code: 'SESSION_RUNNING' })
  handle.emit(done())
  await settled()
  expect(heard()).toEqual(['1 done completed', '2 text The tests are through', '2 done completed'])
})

test('an agent that works before its first input, as when it shortens an old conversation, can do so again', async () => {
  const { session, handle, heard } = await openSession()
  for (const text of ['Shortened', 'Nothing left to shorten']) {
    handle.emit(say(text))
    await settled()
    handle.emit(done())
    await settled()
  }
  await session.send(hello)
  expect(heard()).toEqual([
    '1 text Shortened',
    '1 done completed',
    '2 text Nothing left to shorten',
    '2 done completed',
  ])
})

test.each<[string, FakeEvent[] | null, string[]]>([
  ['in mid-turn', [say('Hi')], ['1 text Hi', '1 error agent_process_ended']],
  ['after its own report', [fail('crashed')], ['1 error crashed']],
  ['while nothing runs', null, []],
])('an agent that dies %s leaves an errored session', async (_, turn, expected) => {
  const { session, handle, heard } = await openSession({ turns: turn ? [turn] : [] })
  if (turn) await session.send(hello)
  handle.die(new Error('exit code 1'))
  await settled()
  expect(heard()).toEqual(expected)
  expect(session.getStatus()).toBe('error')
  await expect(session.send(hello)).rejects.toMatchObject({ code: 'SESSION_NOT_ACTIVE' })
})

test('an agent that dies over an input fails the send and nothing else', async () => {
  const { session, handle, heard } = await openSession()
  handle.faults.send = () => new Promise(() => {})
  const sending = session.send(hello)
  const failed = expect(sending).rejects.toMatchObject({ code: 'agent_process_ended' })
  await settled()
  handle.die()
  await failed
  expect([session.getStatus(), heard()]).toEqual(['error', []])
})

const permission: InteractionRequest = {
  kind: 'permission',
  requestId: 'r1',
  toolUseId: 't1',
  toolName: 'Bash',
  input: {},
}

test('a silent turn is given up, but not while its silence has a reason', async () => {
  const { session, handle, clock, heard } = await openSession()
  let answer: (decision: InteractionDecision) => void = () => {}
  session.setInteractionListener(() => new Promise((resolve) => (answer = resolve)))
  await session.send(hello)
  await clock.advance(STALL_MS - 1)
  handle.emit(useTool('t1'))
  await clock.advance(STALL_MS - 1)
  const asked = handle.ask(permission)
  await clock.advance(STALL_MS * 5)
  answer({ kind: 'permission', behavior: 'allow' })
  await asked
  await clock.sleep(STALL_MS * 50)
  await clock.advance(STALL_MS - 1)
  expect(session.getStatus()).toBe('active')
  await clock.advance(1)
  expect(session.getStatus()).toBe('closed')
  expect(heard()).toEqual(['1 tool_use', '1 error turn_stalled'])
})

test('an abort ends the turn and the session stays usable, even when the agent fails to abort', async () => {
  const { session, handle, clock, heard } = await openSession()
  await session.send(hello)
  const statuses: string[] = []
  session.onStatusChange((status) => statuses.push(status))
  await session.abort()
  await session.send(hello)
  handle.faults.abort = () => Promise.reject(new Error('pipe is closed'))
  await expect(session.abort()).rejects.toThrow('pipe is closed')
  expect(statuses).toEqual(['aborting', 'active', 'aborting', 'active'])
  expect(heard()).toEqual(['1 done cancelled'])
  // The second turn goes on: the session is given up, so that the next input gets a fresh one.
  await clock.sleep(MANUAL_ABORT_RECOVERY_GRACE_MS * 10)
  expect(session.getStatus()).toBe('active')
  await clock.advance(MANUAL_ABORT_RECOVERY_GRACE_MS)
  expect([session.getStatus(), heard().at(-1)]).toEqual(['closed', '2 done cancelled'])
})

test('a late abort check leaves a newer turn alone', async () => {
  const { session, clock } = await openSession()
  await session.send(hello)
  await session.abort()
  await session.send(hello)
  await clock.advance(MANUAL_ABORT_RECOVERY_GRACE_MS * 2)
  expect([session.getStatus(), session.isTurnRunning()]).toEqual(['active', true])
})

test('an input that the agent takes after the stop is stopped again', async () => {
  const { session, handle, heard } = await openSession()
  let take = () => {}
  handle.send = () =>
    new Promise((resolve) => {
      take = () => {
        handle.emit(say('Here I go'))
        resolve()
      }
    })
  const sending = session.send(hello)
  await settled()
  await session.abort()
  take()
  await sending
  await settled()
  expect([handle.isTurnRunning(), heard().at(-1)]).toEqual([false, '1 done cancelled'])
})

test.each([
  ['comes to rest', true, 'active'],
  ['works on', false, 'closed'],
])('after a terminal error an agent that %s leaves the session %s', async (_, rests, status) => {
  const { session, handle, clock } = await openSession()
  await session.send(hello)
  handle.failButRunOn('overloaded')
  await settled()
  await expect(session.send(hello)).rejects.toMatchObject({ code: 'SESSION_RUNNING' })
  if (rests) handle.stopRunning()
  await clock.advance(TERMINAL_ERROR_DRAIN_GRACE_MS)
  expect(session.getStatus()).toBe(status)
})

test('a graceful stop waits until no tool is in the middle of its work', async () => {
  const { session, handle } = await openSession()
  expect(await session.requestGracefulStop()).toEqual({ status: 'no-active-turn' })
  await session.send(hello)
  handle.emit(useTool('t1'), useTool('t2'))
  await settled()
  const waiting = { status: 'waiting-for-safe-point', turnGeneration: 1 }
  expect(await session.requestGracefulStop()).toEqual(waiting)
  handle.emit(background(endTool('t1')), background(endTool('t2')), endTool('t2'))
  await settled()
  expect(await session.requestGracefulStop()).toEqual(waiting)
  expect(handle.calls).not.toContain('requestGracefulStop')
  // The last tool now waits for the user: that is a safe point too.
  session.setInteractionListener(() => new Promise(() => {}))
  void handle.ask(permission)
  await settled()
  expect(await session.requestGracefulStop()).toEqual({ status: 'requested', turnGeneration: 1 })
  expect(handle.calls.filter((call) => call === 'requestGracefulStop')).toHaveLength(1)
  expect(session.getTurnControlSnapshot()).toMatchObject({ activeToolCount: 1, pendingInteractionCount: 1 })
})

test('a graceful stop of an input that was not taken yet withdraws it', async () => {
  const { session, handle } = await openSession()
  handle.faults.send = () => new Promise(() => {})
  const sending = expect(session.send(hello)).rejects.toMatchObject({ name: 'AbortError' })
  await settled()
  expect(await session.requestGracefulStop()).toMatchObject({ status: 'requested' })
  await sending
  expect(handle.calls).toEqual(['send'])
})

test('a close is shared, ends the turn, and is tried again after a failure', async () => {
  const { session, handle, heard } = await openSession()
  await session.send(hello)
  handle.faults.close = () => Promise.reject(new Error('still alive'))
  await expect(session.close()).rejects.toThrow('still alive')
  expect([session.getStatus(), heard()]).toEqual(['error', ['1 done cancelled']])
  handle.faults.close = undefined
  const closing = session.close()
  expect(session.close()).toBe(closing)
  await closing
  await session.close()
  await session.detach()
  expect([session.getStatus(), handle.calls]).toEqual(['closed', ['send', 'close navigation', 'close navigation']])
})

test('a failed detach is told to status listeners, and later events to nobody', async () => {
  const { session, handle, heard } = await openSession()
  const statuses: string[] = []
  session.onStatusChange((status) => statuses.push(status))
  await session.send(hello)
  handle.faults.close = () => Promise.reject(new Error('no'))
  await expect(session.detach()).rejects.toThrow('no')
  handle.emit(say('anybody there?'))
  await settled()
  expect([statuses, heard()]).toEqual([['error'], []])
})

test('a retired session closes after its turn and the host-owned work on it', async () => {
  const { session, handle } = await openSession()
  await session.send(hello)
  const release = session.holdTurn()
  expect(await session.closeAfterCurrentTurn()).toBe('deferred')
  handle.emit(done())
  await settled()
  expect(session.getStatus()).toBe('active')
  await expect(session.send(hello)).rejects.toMatchObject({ code: 'SESSION_RUNNING' })
  release()
  await settled()
  expect(session.getStatus()).toBe('closed')
})

test('a failed retirement is reported with the first failure event, without its secrets', async () => {
  const { session, handle } = await openSession()
  await session.send(hello)
  const reports: SessionEvent[] = []
  session.onRuntimeRecovery((event) => reports.push(event))
  const report = (text: string) => () => ({ type: 'text', data: { text }, source: 'pi' }) as const
  await session.closeAfterCurrentTurn({ failureEvent: report('key sk-ant-api03-abcdefghijklmnopqrstuvwxyz0123456789') })
  await session.closeAfterCurrentTurn({ failureEvent: report('second') })
  handle.faults.close = () => Promise.reject(new Error('no'))
  handle.emit(done())
  await settled()
  expect(reports).toMatchObject([{ runtimeRecovery: true, sessionInstanceId: 'i1', sessionTurnGeneration: 1 }])
  expect(JSON.stringify(reports)).toMatch(/key /)
  expect(JSON.stringify(reports)).not.toMatch(/abcdefghijklmnop/)
})

test('permission modes change one after the other, and a stale comparison changes nothing', async () => {
  const { session, handle } = await openSession()
  const before = session.stablePermissionModeState
  expect(before).toEqual({ mode: 'ask', generation: 0 })
  handle.faults.setPermissionMode = () => Promise.reject(new Error('refused'))
  const refused = session.setPermissionMode('acceptEdits')
  const compared = session.setPermissionModeIfUnchanged({ mode: 'ask', generation: 0 }, 'acceptEdits')
  expect(session.stablePermissionModeState).toBeNull()
  await expect(refused).rejects.toThrow('refused')
  expect(await compared).toBe(false)
  handle.faults.setPermissionMode = undefined
  await session.setPermissionMode('acceptEdits')
  expect(await session.setPermissionModeIfUnchanged({ mode: 'ask', generation: 0 }, 'ask')).toBe(false)
  expect(await session.setPermissionModeIfUnchanged({ mode: 'acceptEdits', generation: 1 }, 'ask')).toBe(true)
  expect(session.stablePermissionModeState).toEqual({ mode: 'ask', generation: 2 })
  await expect(session.setPermissionMode('root')).rejects.toThrow(
    'Available: ask, acceptEdits, auto, bypassPermissions',
  )
})

test('an unsafe permission mode waits for host-owned work, also for work that began meanwhile', async () => {
  const { session, handle } = await openSession()
  const releaseFirst = session.holdTurn(['bypassPermissions'])
  const change = session.setPermissionMode('bypassPermissions')
  await settled()
  const releaseSecond = session.holdTurn()
  releaseFirst()
  await settled()
  expect(handle.calls).toEqual([])
  releaseSecond()
  await change
  expect(handle.calls).toEqual(['setPermissionMode bypassPermissions'])
})

test('a tool loop ends its own turn and no newer one', async () => {
  let stop: (detection: ToolLoopDetection) => void = () => {}
  const { session, handle, heard } = await openSession(
    { kind: 'codex' },
    {
      createToolLoopMonitor: ({ onReviewedStop }) => {
        stop = onReviewedStop
        return { observe() {}, dispose() {} }
      },
    },
  )
  await session.send(hello)
  const stopFirst = stop
  handle.emit({ type: 'tool_result_full', data: { toolUseId: 't1', fullText: 'same' } })
  await settled()
  stop({ reason: 'consecutive', count: 9 })
  expect(heard()).toEqual(['1 tool_result_full'])
  handle.emit(endTool('t1'))
  await settled()
  expect(heard()).toEqual(['1 tool_result_full', '1 tool_result', '1 error tool_use_loop_detected'])
  await session.send(hello)
  stopFirst({ reason: 'consecutive', count: 9 })
  await settled()
  expect([session.isTurnRunning(), heard().at(-1)]).toEqual([true, '1 error tool_use_loop_detected'])
})

test('an asynchronous question ends unanswered with the turn that asked it', async () => {
  const { session, events } = await openSession({ capabilities: { sameTurnSteer: { supported: true } } })
  const question = { kind: 'ask_user_question', requestId: 'q1', questions: [{ question: 'Which one?' }] } as const
  await expect(session.askUserQuestionAsync(question)).rejects.toThrow('Question UI is unavailable')
  session.setInteractionListener(() => new Promise(() => {}))
  await session.send(hello)
  const answer = session.askUserQuestionAsync(question)
  await session.abort()
  expect(await answer).toEqual({ kind: 'ask_user_question', answers: {}, dismissed: true })
  expect(events[0]).toMatchObject({
    type: 'interaction_dismissed',
    data: { requestId: 'q1', reason: 'session_aborted' },
  })
})

test('a model of another login is not for the turn that runs, and one that the agent refuses holds the next turn up', async () => {
  const { session, handle } = await openSession({}, { providerId: 'mine' })
  const told = () => handle.calls.filter((call) => call.startsWith('setModel'))
  await session.send(hello)
  await session.setModel('quick', 'mine')
  await session.setModel('other', 'theirs')
  expect(told()).toEqual(['setModel quick of mine'])
  handle.emit(done())
  await settled()
  expect(told().slice(1)).toEqual(['setModel other of theirs'])

  await session.send(hello)
  await session.setModel('third', 'mine')
  vi.spyOn(handle, 'setModel').mockRejectedValueOnce(new Error('busy')).mockRejectedValueOnce(new Error('busy'))
  handle.emit(done())
  await settled()
  await expect(session.send(hello)).rejects.toThrow('busy')
  await session.send(hello)
  expect(told().slice(2)).toEqual(['setModel third of mine'])
})

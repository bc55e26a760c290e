/*
 * Drives createGhostCalls with fake timers and a fake runtime, while the test itself plays the
 * plug-in. A call is begun, the message sent for it is recorded with its id, and answers or
 * progress go back through the slots that the calls registered. This way the tests settle calls by
 * an answer, by the time limit and by a crash, and check what the caller gets.
 */
import { readFileSync } from 'node:fs'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GhostRuntime, GhostSlot, InstalledGhost } from '../types'
import { createGhostCalls } from '.'
import { errorCodeOf } from './errorCodes'

const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
const ghost = { key: '_root__a', enabled: true, manifest: { id: 'a', tools: [{ name: 'run' }, { name: 'call_tool' }] } }
const LIMIT_MS = 1000

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** The plug-in is the test: it sees what the plug-in is sent, and says what it answers. */
function openCalls() {
  const slots = new Map<string, GhostSlot>()
  const sent: { readonly callId: string }[] = []
  let changeState: Parameters<GhostRuntime['onStateChanged']>[0] = () => {}
  const calls = createGhostCalls({
    ...{ log, limitMs: LIMIT_MS, installed: { find: () => ghost as unknown as InstalledGhost } },
    slots: { add: (type, slot) => void slots.set(type, slot) },
    runtime: {
      spawn: async () => ({ ok: true }),
      // push returns the new length, which is at least 1, so sending succeeds each time.
      send: (_key, message) => sent.push(message as { readonly callId: string }) > 0,
      keepAwake: () => () => {},
      onStateChanged(listener) {
        changeState = listener
        return () => {}
      },
    },
  })
  // Speaks for the call sent last, unless the message brings a callId of its own.
  const say = (type: string, message: object) =>
    slots.get(type)?.({
      ...{ ghost: ghost as unknown as InstalledGhost, signal: new AbortController().signal },
      message: { type, callId: sent.at(-1)?.callId, ...message },
    })
  async function begin() {
    const result = calls.callGhostTool({ ghostKey: ghost.key, tool: 'run', args: {} })
    // Moves no time, but lets the promises around spawn finish, so that the call has been sent
    // before its id is read.
    await vi.advanceTimersByTimeAsync(0)
    return { result, callId: sent.at(-1)?.callId ?? '' }
  }
  return { calls, say, begin, end: () => changeState(ghost.key, 'crashed') }
}

// A missing result becomes null. GHOST_NOT_FOUND is no code that a plug-in may use, so it turns
// into INTERNAL, and a message that is no string gives way to the standard text.
test.each([
  [{ ok: true }, { ok: true, result: null }],
  [
    { ok: false, errorCode: 'NOT_FOUND', message: 'gone' },
    { ok: false, errorCode: 'NOT_FOUND', message: 'gone' },
  ],
  [
    { ok: false, errorCode: 'GHOST_NOT_FOUND', message: 1 },
    { ok: false, errorCode: 'INTERNAL', message: '插件执行失败' },
  ],
])('the answer %j becomes %j, once', async (said, result) => {
  const { say, begin } = openCalls()
  const call = await begin()
  // The string 'true' is no boolean. The refusal leaves the call open, so the proper answer on the
  // next line is still accepted.
  expect(say('tool-result', { ok: 'true' })).toMatchObject({ accepted: false })
  expect(say('tool-result', said)).toEqual({ accepted: true })
  expect(say('tool-result', { ok: true, result: 'again' })).toMatchObject({ accepted: false })
  expect(await call.result).toEqual(result)
})

test.each(['resources/ghosts/marnu-github/main.js', 'src/main/ghosts/forge/templates.ts'])(
  'what a plug-in out of %s says of a failure reaches the agent',
  (file) => {
    // Finds quoted codes with at least one underscore: 'NOT_FOUND' is picked up, 'TIMEOUT' is not.
    const codes = [...readFileSync(file, 'utf8').matchAll(/'([A-Z]+(?:_[A-Z]+)+)'/g)].map(([, code]) => code)
    // Without this, a pattern that matched nothing would let the next check pass on an empty list.
    expect(codes.length).toBeGreaterThan(1)
    expect(codes.filter((code) => errorCodeOf(code) !== code)).toEqual([])
  },
)

test('a call ends in time, unless the plug-in reports progress or somebody works for it', async () => {
  const { calls, say, begin } = openCalls()
  const { result, callId } = await begin()
  await vi.advanceTimersByTimeAsync(LIMIT_MS - 1)
  expect(say('tool-progress', {})).toEqual({ accepted: true })
  // 1998 ms have gone by now, almost twice the limit; the call lives only because the progress at
  // 999 ms started its time anew.
  await vi.advanceTimersByTimeAsync(LIMIT_MS - 1)
  const letGo = calls.hold(ghost.key, callId)
  // Progress during a hold must not start the timer again, or the 5000 ms that follow would end
  // the call.
  say('tool-progress', {})
  await vi.advanceTimersByTimeAsync(LIMIT_MS * 5)
  expect(calls.isBusy(ghost.key)).toBe(true)
  letGo?.()
  // Letting go gives the full limit again, not what was left of it before the hold.
  await vi.advanceTimersByTimeAsync(LIMIT_MS)
  expect(await result).toMatchObject({ ok: false, errorCode: 'TIMEOUT' })
  expect(calls.isBusy(ghost.key)).toBe(false)
})

test('a call ends with the page of its plug-in, and an unknown tool is explained', async () => {
  const { calls, begin, end } = openCalls()
  const { result } = await begin()
  end()
  expect(await result).toMatchObject({ ok: false, errorCode: 'UNAVAILABLE' })
  // Refused before anything is spawned, because create_issue is not in the manifest. As call_tool
  // is, the message shows how to wrap the name in it.
  const unknown = await calls.callGhostTool({ ghostKey: ghost.key, tool: 'create_issue', args: {} })
  expect(unknown).toMatchObject({ message: expect.stringContaining('tool:"call_tool",args:{name:"create_issue"') })
})

/*
 * Runs both kinds of time limit to their end. The first test uses real timers and forced garbage
 * collection, the second a fake clock and one caller signal shared by three pieces of work.
 */
import { getEventListeners, once } from 'node:events'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { timeLimit, withTimeLimit } from './timeLimit'

test('a time limit ends what waits for it or for somebody else, however often memory is cleared meanwhile', async () => {
  // The flag reaches contexts made after it is set, so gc is fetched from a fresh one.
  setFlagsFromString('--expose-gc')
  const clearMemory: () => void = runInNewContext('gc')
  const combine = (limitMs: number) => AbortSignal.any([new AbortController().signal, timeLimit(limitMs)])
  const limited = combine(300)
  const clearing = setInterval(clearMemory, 20)
  try {
    // If the limit were lost, this wait would fail after five seconds instead of hanging.
    await once(limited, 'abort', { signal: AbortSignal.timeout(5_000) })
    expect(limited.reason.name).toBe('TimeoutError')
  } finally {
    clearInterval(clearing)
  }
})

test('limited work ends with its time or with its caller, and nothing stays of either', async () => {
  vi.useFakeTimers()
  try {
    const caller = new AbortController()
    // The event doesn't come, so the wait ends by abort; its error carries the signal's reason as
    // cause.
    const untilEnd = (limited: AbortSignal) => once(new EventTarget(), 'never', { signal: limited })
    expect(await withTimeLimit(100, caller.signal, async () => 'done')).toBe('done')
    // The expectation is attached before the clock moves, so the rejection finds a handler.
    const late = expect(withTimeLimit(100, caller.signal, untilEnd)).rejects.toMatchObject({
      cause: { name: 'TimeoutError' },
    })
    await vi.advanceTimersByTimeAsync(100)
    await late
    const given = expect(withTimeLimit(100, caller.signal, untilEnd)).rejects.toMatchObject({ cause: 'over' })
    caller.abort('over')
    await given
    expect([vi.getTimerCount(), getEventListeners(caller.signal, 'abort')]).toEqual([0, []])
  } finally {
    vi.useRealTimers()
  }
})

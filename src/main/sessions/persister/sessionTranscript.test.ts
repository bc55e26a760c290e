/*
 * Runs three turns through one transcript and compares the durations it hands to patchInputMeta,
 * which gets them because no turn here has an answer.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { SessionTranscript } from './sessionTranscript'

afterEach(() => vi.useRealTimers())

test('the wait of an interrupted turn belongs to the turn that goes on, and no other wait does', () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const durations: unknown[] = []
  const transcript = new SessionTranscript({
    textChanged: () => {},
    store: () => {},
    patchToolMeta: () => {},
    patchInputMeta: (_, { turnUsageDetails }) => durations.push(turnUsageDetails),
  })
  for (const [index, isContinuation] of [false, true, false].entries()) {
    // Five seconds pass before each turn and one within it: only the continuation counts both,
    // 5000 + 1000 = 6000.
    vi.advanceTimersByTime(5000)
    transcript.beginTurn(0, `input ${index}`, isContinuation)
    vi.advanceTimersByTime(1000)
    transcript.endTurn({ completed: true, usage: {} })
  }
  expect(durations).toMatchObject([{ turnDurationMs: 1000 }, { turnDurationMs: 6000 }, { turnDurationMs: 1000 }])
})

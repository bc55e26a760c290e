/*
 * Plays through when the update offer appears, with fake timers and a made-up answer to whether
 * work is going on. A small helper takes the place of the views and restarts the following on each
 * change of the store. The tests cover waiting for idle, putting the offer away, and a newer
 * version arriving while work goes on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { followBusyWork, UpdatePromptStore } from './UpdatePromptStore'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** What the views do: each change of the store or the status begins anew. */
function show(prompt: UpdatePromptStore, version: string, isBusy: () => Promise<boolean>) {
  let stop = followBusyWork(prompt, 'ready', version, isBusy)
  const unsubscribe = prompt.subscribe(() => {
    // The old run has to end before the new one begins, or both would keep their own timer and ask
    // twice.
    stop()
    stop = followBusyWork(prompt, 'ready', version, isBusy)
  })
  return () => {
    stop()
    unsubscribe()
  }
}

const isShown = (prompt: UpdatePromptStore) => !prompt.getSnapshot().dismissed

test('the offer waits until nothing is at work, and stays from then on', async () => {
  const prompt = new UpdatePromptStore()
  let busy = true
  const isBusy = vi.fn(async () => busy)
  const stop = show(prompt, '2.0.0', isBusy)
  // Work is looked for at once and then every 60 seconds, so five minutes hold several looks that
  // all find it busy.
  await vi.advanceTimersByTimeAsync(300_000)
  expect(isShown(prompt)).toBe(false)
  busy = false
  await vi.advanceTimersByTimeAsync(60_000)
  expect(isShown(prompt)).toBe(true)
  busy = true
  isBusy.mockClear()
  await vi.advanceTimersByTimeAsync(300_000)
  // Showing the offer settles the version, so nobody asks again and new work can't hide it.
  expect([isShown(prompt), isBusy.mock.calls.length]).toEqual([true, 0])
  stop()
})

test('whoever has put it away sees it again with the next version', async () => {
  const prompt = new UpdatePromptStore()
  const isBusy = vi.fn(async () => false)
  const stopFirst = show(prompt, '2.0.0', isBusy)
  await vi.advanceTimersByTimeAsync(0)
  prompt.dismiss('2.0.0')
  isBusy.mockClear()
  await vi.advanceTimersByTimeAsync(300_000)
  expect([isShown(prompt), prompt.isDecidedFor('2.0.0'), isBusy.mock.calls.length]).toEqual([false, true, 0])
  stopFirst()
  // The dismissal belongs to 2.0.0 alone. A different version lifts it and is looked at anew.
  const stop = show(prompt, '2.1.0', isBusy)
  await vi.advanceTimersByTimeAsync(0)
  expect(isShown(prompt)).toBe(true)
  stop()
})

test('a newer version waits as the one before did, unless the user has asked for it', async () => {
  const prompt = new UpdatePromptStore()
  const isBusy = async () => true
  const stopFirst = show(prompt, '2.0.0', isBusy)
  await vi.advanceTimersByTimeAsync(0)
  stopFirst()
  const stop = show(prompt, '2.1.0', isBusy)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(prompt.getSnapshot()).toMatchObject({ dismissed: true, reason: 'busy', version: '2.1.0' })
  // Pinned by the user, the offer stays although each further look still finds work.
  prompt.restore({ pin: true })
  await vi.advanceTimersByTimeAsync(300_000)
  expect(isShown(prompt)).toBe(true)
  stop()
})

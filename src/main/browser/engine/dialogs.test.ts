/*
 * Tests how answers reach the dialogs of a page: by id, beforehand, and when the browser fails to
 * take them. Fake dialogs with spied `accept` and `dismiss` are handed to `observe` directly, so
 * no browser runs. Ids count up from d1 in each PageDialogs, which is why the tests can name them.
 */
import type { Dialog } from 'playwright-core'
import { expect, test, vi } from 'vitest'
import { BlockedByDialog, PageDialogs } from './dialogs'

const dialog = (answer: () => Promise<void> = async () => {}) => {
  const [accept, dismiss] = [vi.fn(answer), vi.fn(answer)]
  return { type: () => 'prompt', message: () => 'Who?', defaultValue: () => 'you', accept, dismiss }
}
const asDialog = (fake: ReturnType<typeof dialog>) => fake as unknown as Dialog

test('of several open dialogs the answer names one', async () => {
  const dialogs = new PageDialogs()
  const [first, second] = [dialog(), dialog()]
  for (const one of [first, second]) dialogs.observe(asDialog(one))
  await expect(dialogs.answer({ accept: true })).rejects.toThrow('Multiple dialogs are pending; pass dialogId.')
  await expect(dialogs.answer({ accept: true }, { dialogId: 'd3' })).rejects.toThrow('Dialog "d3" is not pending.')
  await dialogs.answer({ accept: true, promptText: 'Ada' }, { dialogId: ' d2 ' })
  expect(second.accept).toHaveBeenCalledWith('Ada')
  // d1 is still open, so work is refused until it is answered too.
  await expect(dialogs.guard(async () => {})).rejects.toThrow(BlockedByDialog)
  expect(await dialogs.answer({ accept: false })).toMatchObject({ dialog: { id: 'd1', closedBy: 'agent' } })
  expect(await dialogs.guard(async () => 'free')).toBe('free')
})

test('an answer given beforehand counts once, and not for ever', async () => {
  vi.useFakeTimers()
  const dialogs = new PageDialogs()
  const [early, next, late] = [dialog(), dialog(), dialog()]
  // No dialog is open yet, so this is kept for the next one; `early` uses it up and `next` stays
  // open.
  await dialogs.answer({ accept: true }, { timeoutMs: 1000 })
  dialogs.observe(asDialog(early))
  dialogs.observe(asDialog(next))
  await dialogs.answer({ accept: false })
  await dialogs.answer({ accept: true }, { timeoutMs: 1000 })
  // The answer must end later than now to count, so after exactly 1000 ms it has run out.
  vi.advanceTimersByTime(1000)
  dialogs.observe(asDialog(late))
  vi.useRealTimers()
  expect([early, next, late].map(({ accept }) => accept.mock.calls.length)).toEqual([1, 0, 0])
  expect(dialogs.state()).toMatchObject({
    pending: [{ id: 'd3' }],
    recent: [{ closedBy: 'armed' }, { closedBy: 'agent' }],
  })
})

test('a dialog that could not be answered stays, unless it is gone', async () => {
  const dialogs = new PageDialogs()
  const fail = vi.fn(async () => {
    throw new Error('The browser is busy')
  })
  dialogs.observe(asDialog(dialog(fail)))
  await expect(dialogs.answer({ accept: true })).rejects.toThrow('busy')
  // After a failure the dialog is back on the list, so that it can be answered again.
  expect(dialogs.open()).toHaveLength(1)
  // This message tells that the dialog is gone, so the second try closes it as "remote" and does
  // not fail.
  fail.mockRejectedValue(new Error('Cannot accept dialog which is already handled!'))
  expect(await dialogs.answer({ accept: true })).toMatchObject({ dialog: { closedBy: 'remote' } })
  expect(dialogs.open()).toEqual([])
})

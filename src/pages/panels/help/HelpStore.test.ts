/*
 * Tests HelpStore with a map in place of the browser's storage and a bridge whose answers each
 * test chooses. Covered are the restoring of sound and unsound entries, an answer that comes after
 * its conversation was given up, and asking again after a failure.
 */
import type { HelpAnswer } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { HelpStore } from './HelpStore'

/**
 * A string is stored as it is, so that broken JSON can be tried; other values are serialized, and
 * undefined leaves the entry out. It must be there before the store is made, whose constructor
 * reads it.
 */
function open(stored: unknown, ask: () => Promise<HelpAnswer> = async () => ({ ok: true, text: 'There.' })) {
  const kept = new Map<string, string>()
  if (stored !== undefined) kept.set('k', typeof stored === 'string' ? stored : JSON.stringify(stored))
  const storage = {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => void kept.set(key, value),
    removeItem: (key: string) => void kept.delete(key),
  }
  const warn = vi.fn()
  const store = new HelpStore({ key: 'k', storage, bridge: { ask, stop: async () => {} }, warn })
  return { store, kept, warn }
}

const question = { role: 'user', text: 'Where?' }

// Each row holds a name, the stored value, and how many messages and warnings are expected. Valid
// JSON of a wrong shape gives no warning.
test.each([
  ['no text of JSON', 'nonsense', 0, 1],
  ['something else', ['a'], 0, 0],
  ['only messages that are none', { messages: [{ role: 'system', text: 'a' }, { role: 'user', text: ' ' }, 7] }, 0, 0],
  ['a question that waited for its answer', { messages: [question, { role: 'user' }], pending: true }, 1, 0],
])('takes from %s what is sound', (_, stored, messages, warnings) => {
  const { store, warn } = open(stored)
  expect(store.getSnapshot()).toMatchObject({ pending: false })
  expect(store.getSnapshot().messages.map(({ id }) => id)).toEqual(
    Array(messages).fill(expect.stringMatching(/^\w{20,}$/)),
  )
  expect(warn.mock.calls).toHaveLength(warnings)
  if (warnings) expect(warn).toHaveBeenCalledWith('hydrate failed', expect.stringContaining('JSON'))
})

test('an answer to a conversation that was given up comes into no other one', async () => {
  let answer = (_: HelpAnswer) => {}
  // Hands the resolve function out, so that the answer can come after startNew.
  const { store, kept } = open(undefined, () => new Promise((resolve) => (answer = resolve)))
  const asked = store.ask('Where?')
  expect(store.getSnapshot().pending).toBe(true)
  store.startNew()
  answer({ ok: true, text: 'There.' })
  await asked
  expect(store.getSnapshot()).toEqual({ messages: [], pending: false })
  // The late answer must not write back the entry that startNew removed.
  expect(kept.size).toBe(0)
})

test('a question without an answer can be asked again', async () => {
  const answers: HelpAnswer[] = [
    { ok: false, reason: 'timed-out' },
    { ok: true, text: 'There.' },
  ]
  const { store } = open(undefined, async () => answers.shift() ?? { ok: false, reason: 'failed' })
  await store.ask('Where?')
  expect(store.getSnapshot().failure).toBe('timed-out')
  await store.askAgain()
  // There is one question, not two: asking again adds none.
  expect(store.getSnapshot()).toEqual({
    messages: [expect.objectContaining(question), expect.objectContaining({ role: 'assistant', text: 'There.' })],
    pending: false,
  })
})

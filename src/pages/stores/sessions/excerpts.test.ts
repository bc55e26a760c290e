/*
 * Checks how an excerpt around a far message and the loaded end of a conversation live side by
 * side and become one list. Both tests begin with messages 250 to 299 as the end and 80 to 119 as
 * the excerpt, then add, change or delete messages and look at the two parts.
 */
import { expect, test } from 'vitest'
import { growExcerpt, openExcerpt, shownPart } from './excerpts'
import { emptyRecord } from './record'
import { applyDeletedMessages, applyHistoryPage, applyStoredMessage } from './storedRows'

const all = Array.from({ length: 300 }, (_, index) => ({
  clientId: `m${index}`,
  id: `row-${index}`,
  role: 'assistant',
  content: `message ${index}`,
  createdAt: new Date(index * 1000).toISOString(),
}))
const page = (from: number, to: number) => ({
  messages: all.slice(from, to),
  hasMore: from > 0,
  hasNewer: to < all.length,
})
const idsOf = (messages: readonly { readonly clientId: string }[]) => messages.map(({ clientId }) => clientId)

/** The end is loaded, and the reader was led to message 100. */
const jumped = () => {
  const loaded = applyHistoryPage({ ...emptyRecord('s'), isFollowed: true }, page(250, 300), () => 0)
  return openExcerpt(loaded, page(80, 120))
}

test('an excerpt grows until it meets the end, to which the agent has added meanwhile', () => {
  const added = { ...all[0], clientId: 'new', id: 'new', role: 'assistant', content: '', createdAt: '2030' }
  let record = applyStoredMessage(jumped(), added)
  expect(idsOf(shownPart(record.state).messages)).toEqual(idsOf(all.slice(80, 120)))
  record = growExcerpt(record, page(0, 80), 'before')
  // The pages are 120 to 169, 170 to 219 and 220 to 269. The last one closes with m269, which the
  // end already holds, so the two are joined and the loop stops.
  for (let from = 120; record.state.excerpt; from += 50) record = growExcerpt(record, page(from, from + 50), 'after')
  expect(idsOf(record.state.messages)).toEqual([...idsOf(all), 'new'])
  expect(record.state.hasMoreMessages).toBe(false)
})

test('a message that changes far up is put nowhere else, and one that is deleted leaves the excerpt', () => {
  const [before, within] = [all[10], all[100]]
  if (!before || !within) throw new Error('there are no messages')
  const changed = [before, within].reduce(
    (record, one) => applyStoredMessage(record, { ...one, content: 'x' }),
    jumped(),
  )
  expect(idsOf(changed.state.messages)).toEqual(idsOf(all.slice(250)))
  // The excerpt begins at m80, so m100 stands at index 20.
  expect(changed.state.excerpt?.messages[20]?.content).toBe('x')
  const rest = applyDeletedMessages(changed, ['m100']).state
  expect(rest.excerpt?.messages).toHaveLength(39)
  // Whoever goes back to a message there has nothing below it any more.
  const gone = applyDeletedMessages(changed, idsOf(all.slice(110))).state
  // Deleting 110 to 299 empties the end, so the excerpt's 80 to 109 become the list, and
  // hasMoreMessages is true because m0 to m79 lie above.
  expect([gone.excerpt, idsOf(gone.messages).at(-1), gone.hasMoreMessages]).toEqual([null, 'm109', true])
})

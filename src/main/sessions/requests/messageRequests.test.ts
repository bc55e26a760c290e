/*
 * Runs the message requests and the error list against a real test database, made anew for each
 * test with one session, s1. Tests add rows directly, then read them through the public functions
 * and compare ids, flags and contents. No turn is ever streaming here, so what is checked is
 * stored history: paging, byte limits, subagents, cut results and dismissed errors.
 */
import { MAX_CUT_RESULT_CHARS } from '@marnu/maker-shared/sessionRecords'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { listErrorTailPendingRows } from './errorTails'
import { dismissError, getMessages, listMessages, type MessageRequestDeps } from './messageRequests'

let database: TestDatabase
let deps: MessageRequestDeps
beforeEach(async () => {
  database = await createTestDatabase()
  addSession(database.connection, 's1')
  const owner = { db: database.client, isCurrent: () => true, push() {} }
  // Serves as both persister and delivery. With no transcript found, pages come purely from stored
  // rows.
  const nobody = { find: () => undefined, flush() {} }
  deps = { captureOwner: () => owner, persister: nobody, delivery: nobody } as unknown as MessageRequestDeps
})
afterEach(() => database.close())

test('from a message in the middle the whole conversation can be read in both directions', async () => {
  const all = Array.from({ length: 40 }, (_, index) => `m${index}`)
  // Eight messages share each time: m0 to m7 get 100, m8 to m15 get 101. With pages of 7, a
  // boundary falls among equal times, so paging by time alone would skip or repeat some.
  for (const [index, id] of all.entries()) addMessage(database.connection, 's1', id, { created_at: 100 + (index >> 3) })
  const read = async (options: object) => {
    const { messages, ...more } = await listMessages(deps, 's1', { limit: 7, ...options })
    return { ids: messages.map(({ clientId }) => clientId), ...more }
  }
  const page = await read({ around: 'm17' })
  expect(page).toMatchObject({ hasMore: true, hasNewer: true })
  expect(page.ids).toContain('m17')
  const seen = [...page.ids]
  // Walks back from the oldest id seen until nothing older is left; the next loop does the same
  // towards the newest.
  for (let more = page.hasMore; more; ) {
    const older = await read({ before: seen[0] })
    seen.unshift(...older.ids)
    more = older.hasMore
  }
  for (let more = page.hasNewer; more; ) {
    const newer = await read({ after: seen.at(-1) })
    seen.push(...newer.ids)
    more = newer.hasNewer
  }
  // Equality with the full list proves that no message is missing, doubled or out of order.
  expect(seen).toEqual(all)
  expect(await read({ around: 'm0' })).toMatchObject({ hasMore: false })
  expect(await read({ around: 'm39' })).toMatchObject({ hasNewer: false })
  expect(await read({})).toMatchObject({ hasMore: true, hasNewer: false })
  // hasMore is false because nothing is older than the first page, while hasNewer reports the
  // remaining 33.
  expect(await read({ fromStart: true })).toEqual({ ids: all.slice(0, 7), hasMore: false, hasNewer: true })
})

test('a page that would be too long for another computer ends early, and the rest is read with the next one', async () => {
  const lengths = [1000, 60, 60, 60]
  for (const [index, length] of lengths.entries()) {
    // The letter takes two bytes in UTF-8, so half as many letters give the wanted number of
    // bytes.
    addMessage(database.connection, 's1', `m${index}`, { created_at: index, content: 'ä'.repeat(length / 2) })
  }
  const read = async (options: object) => {
    const { messages, hasMore, hasNewer } = await listMessages(deps, 's1', { limit: 9, ...options }, { maxBytes: 130 })
    return [messages.map(({ clientId }) => clientId).join(' '), hasMore, hasNewer]
  }
  // m3 and m2 make 120 bytes, and m1 would bring it to 180, over the 130 allowed. Counted in
  // characters, all three would have fitted.
  expect(await read({})).toEqual(['m2 m3', true, false])
  expect(await read({ before: 'm2' })).toEqual(['m1', true, true])
  // m0 alone is far over the limit and still comes, as a page that stayed empty would never let
  // the reader get past it.
  expect(await read({ before: 'm1' })).toEqual(['m0', false, true])
  expect(await read({ fromStart: true })).toEqual(['m0', false, true])
  expect(await read({ after: 'm0' })).toEqual(['m1 m2', true, true])
})

test('what a subagent says is a conversation of its own', async () => {
  const uuid = 'a3b0c442-98fc-4c14-9afb-f4c8996fb924'
  // By index, m1 and m5 name the parent t1 and m2 names t2. The others have no meta, a UUID as
  // parent, or broken JSON.
  const metas = [
    null,
    '{"parentUuid":"t1"}',
    '{"parentToolUseId":"t2"}',
    `{"parentUuid":"${uuid}"}`,
    '{',
    '{"parentUuid":"t1"}',
  ]
  for (const [index, agent_meta] of metas.entries()) {
    addMessage(database.connection, 's1', `m${index}`, { created_at: index + 1, agent_meta })
  }
  const read = async (options: object) =>
    (await listMessages(deps, 's1', { limit: 9, ...options })).messages.map(({ clientId }) => clientId)
  // A UUID as parent and unreadable meta both leave a message in the main conversation.
  expect(await read({})).toEqual(['m0', 'm3', 'm4'])
  expect(await read({ parentToolUseId: 't1' })).toEqual(['m1', 'm5'])
  expect(await read({ parentToolUseId: 't1', before: 'm5' })).toEqual(['m1'])
})

test('long results come cut when asked so, and whole on demand', async () => {
  // Each pair is two characters but three UTF-16 units, so the expected full length below shows
  // that characters are counted.
  const long = '😀x'.repeat(MAX_CUT_RESULT_CHARS)
  addMessage(database.connection, 's1', 'r', { role: 'tool_result', content: long })
  addMessage(database.connection, 's1', 'a', { role: 'assistant', content: long })
  const { messages } = await listMessages(deps, 's1', { limit: 10, cutsResults: true })
  const [result, answer] = messages
  // startsWith would fail if the cut left half an emoji replaced by something else. The
  // assistant's equally long text stays whole.
  expect([result?.fullLength, long.startsWith(result?.content ?? '?'), answer?.content]).toEqual([
    2 * MAX_CUT_RESULT_CHARS,
    true,
    long,
  ])
  // An id that isn't stored is left out of the answer, without an error.
  expect(await getMessages(deps, 's1', ['r', 'gone'])).toMatchObject([{ clientId: 'r', content: long }])
})

test('a dismissed error is no longer how its session ended', async () => {
  addMessage(database.connection, 's1', 'e', { role: 'error', content: JSON.stringify({ message: 'overloaded' }) })
  // Time 0 puts this one before the error, so the error remains the last message.
  addMessage(database.connection, 's1', 'u', { content: '{}', created_at: 0 })
  expect(await listErrorTailPendingRows(database.client)).toHaveLength(1)
  expect(await dismissError(deps, 's1', 'e')).toMatchObject({ content: expect.stringContaining('overloaded') })
  expect(await listErrorTailPendingRows(database.client)).toEqual([])
  // Only errors can be dismissed; another role gives null.
  expect(await dismissError(deps, 's1', 'u')).toBeNull()
})

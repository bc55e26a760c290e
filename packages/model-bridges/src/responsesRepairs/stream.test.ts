/*
 * Tests the stream repairs on whole event blocks and the block stream below them on raw bytes.
 * Most cases feed events in order through one rewrite, because ids, places and collected items
 * carry over from one event to the next. A counting budget shows whether the rewrites give back
 * what they charged. The block stream is fed the same bytes in pieces of many sizes, since the
 * place of a cut must not show in the output.
 */
import { expect, test } from 'vitest'
import { createBlockStream } from '../sse/blockStream'
import { composeSseBlockRewrites, rewriteEvents } from '../sse/blocks'
import type { JsonObject, MemoryBudget, SseBlockRewrite } from '../types'
import { createItemIdRewrite } from './itemIdRepair'
import { repairResponsesEventNullArrays } from './missingArrays'
import { createSnapshotRewrite, repairResponseSnapshot } from './snapshots'
import { createStatusBackfill } from './statuses'

const block = (event: JsonObject) => `event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`

/**
 * Writes each event as a block, sends it through the rewrite and reads the data line of what comes
 * out. The rewrite keeps its state between calls, so a test can send the closing event separately.
 */
function run(rewrite: SseBlockRewrite, events: readonly JsonObject[]): JsonObject[] {
  return events
    .flatMap((event) => rewrite(block(event)))
    .map((text) => JSON.parse(/^data: (.*)$/m.exec(text)?.[1] ?? ''))
}

const itemOf = (event: JsonObject | undefined) => (event?.item ?? {}) as JsonObject

/**
 * A budget without limit that keeps a balance for each kind, so a test can see that it returns to
 * zero.
 */
function countingBudget() {
  const retained = { item_ids: 0, retained_collectors: 0 }
  const budget: MemoryBudget = {
    charge(kind, bytes) {
      retained[kind] += bytes
    },
    release(kind, bytes) {
      retained[kind] -= bytes
    },
    // Charges on commit only, as a reservation alone retains nothing.
    reserve: (kind, bytes) => ({ commit: () => budget.charge(kind, bytes), cancel() {} }),
  }
  return { budget, retained }
}

test.each(['\n', '\r\n', '\r'])('unchanged blocks leave as the bytes that came, with line end %j', (end) => {
  const lines = ['data: {"a": 1}', '', 'event: x', 'data: {"b":2}', 'data', '', ': comment', '', 'data: tail']
  // The last two bytes are not valid UTF-8. Decoding and encoding them again would give other
  // bytes, so equality shows that the source itself was passed on.
  const source = Buffer.concat([Buffer.from(lines.join(end)), Buffer.from([0xff, 0xfe])])
  // The small sizes cut through line ends, such as between the two characters of "\r\n", and
  // through field names; the largest takes the source in one piece.
  for (const size of [1, 2, 3, 5, 1000]) {
    const seen: string[] = []
    const stream = createBlockStream((text) => {
      seen.push(text)
      return [text]
    })
    const out: Uint8Array[] = []
    for (let at = 0; at < source.length; at += size) out.push(...stream.push(source.subarray(at, at + size)))
    out.push(...stream.end())
    expect(Buffer.concat(out)).toEqual(source)
    // Four blocks: the two with data, the comment, and the tail that no blank line closes.
    expect(seen.filter((text) => text.trim())).toHaveLength(4)
  }
})

test('what no rewrite is concerned with passes in whole pieces, and the rest is read all the same', () => {
  const source = Buffer.from(['a', 'b', 'X', 'c', 'X', 'd', 'e'].map((name) => `data: ${name}\n\n`).join(''))
  // Replaces just the first X in its text, so two such blocks handed over together would leave one
  // unchanged.
  const rewrite = (text: string) => [text.replace('X', 'changed')]
  const concerns = (blocks: Buffer) => blocks.includes('X')
  // Tries every size up to the whole source, so that cuts fall within the blocks of interest,
  // beside them and in the blank lines between.
  for (let size = 1; size <= source.length; size++) {
    const stream = createBlockStream(Object.assign(rewrite, { concerns }))
    const out: Uint8Array[] = []
    for (let at = 0; at < source.length; at += size) out.push(...stream.push(source.subarray(at, at + size)))
    expect(Buffer.concat([...out, ...stream.end()]).toString()).toBe(source.toString().replaceAll('X', 'changed'))
  }
})

test('a block that grows too long goes on unread, and the next one is read again', () => {
  // The limit of 10 is reached by the first piece and passed by the second. That block leaves in
  // lower case, so it never went through the rewrite. The third piece ends it and begins the next,
  // which is short enough and comes out in capitals.
  const stream = createBlockStream((text) => [text.toUpperCase()], 10)
  const out = ['data: long', ' and longer', '\n\nda', 'ta: b\n\n'].flatMap((piece) => stream.push(Buffer.from(piece)))
  expect(Buffer.concat(out).toString()).toBe('data: long and longer\n\nDATA: B\n\n')
})

test('rewrites hold back, split and add blocks for the next ones, and are disposed of once', () => {
  let disposed = 0
  const twice: SseBlockRewrite = Object.assign((text: string) => (text === 'gone' ? [] : [text, `${text}!`]), {
    dispose() {
      disposed++
      // An error while disposing must neither reach the caller nor keep the second rewrite from
      // being disposed of.
      throw new Error('ignored')
    },
  })
  const rewrite = composeSseBlockRewrites(twice, undefined, twice)
  // The first rewrite makes "a" and "a!", and the second doubles each, in order. "gone" becomes no
  // block at all, which leaves the second nothing to do.
  expect([rewrite('a'), rewrite('gone')]).toEqual([['a', 'a!', 'a!', 'a!!'], []])
  rewrite.dispose?.()
  rewrite.dispose?.()
  // Two rewrites, each disposed of once, although dispose was called twice.
  expect(disposed).toBe(2)
  expect(composeSseBlockRewrites(undefined)('a')).toEqual(['a'])
})

test('an id that stands for nothing is replaced by one that stays the same', async () => {
  const { budget, retained } = countingBudget()
  const rewrite = createItemIdRewrite(budget)
  const events = [
    { type: 'response.output_item.added', output_index: 0, item: { type: 'reasoning', id: 'weird' } },
    { type: 'response.output_item.added', output_index: 1, item: { type: 'message', id: 'item_0' } },
    { type: 'response.output_text.delta', output_index: 1, item_id: 'item_0', delta: 'a' },
    { type: 'response.output_item.done', output_index: 1, item: { type: 'message', id: 'item_0' } },
    { type: 'response.output_item.added', output_index: 2, item: { type: 'message', id: 'msg_good' } },
  ]
  const [reasoning, added, delta, done, good] = run(rewrite, events)
  const id = itemOf(added).id
  // The 32 digits are a UUID without its hyphens, and the number at the end is the item's place.
  expect(id).toMatch(/^msg_[0-9a-f]{32}_1$/)
  expect(itemOf(reasoning).id).toMatch(/^rs_[0-9a-f]{32}_0$/)
  // The delta names the item by its old id alone, and still gets the id that the added item was
  // given.
  expect([delta?.item_id, itemOf(done).id]).toEqual([id, id])
  expect(good).toEqual(events[4])
  // The reasoning item now has yet another id, but its place already has one. The expectation
  // below checks only the message.
  const output = [
    { type: 'reasoning', id: 'x', summary: [] },
    { type: 'message', id: 'item_0', content: [], role: 'assistant' },
  ]
  const [closing] = run(rewrite, [{ type: 'response.completed', response: { status: 'completed', output } }])
  expect(closing).toMatchObject({ response: { output: [{}, { id }] } })

  // The bytes of written texts are given back in a microtask. After this wait the balance holds
  // just the remembered ids.
  await Promise.resolve()
  expect(retained.item_ids).toBeGreaterThan(0)
  rewrite.dispose?.()
  expect(retained.item_ids).toBe(0)
})

const request = { tools: [{ type: 'web_search' }], tool_choice: 'auto', parallel_tool_calls: true }

test('a snapshot takes from the request what it leaves out, and is left alone when it is whole', () => {
  expect(repairResponseSnapshot({ output: [] }, request, 'completed')).toEqual({
    output: [],
    ...request,
    status: 'completed',
  })
  // Its settings differ from the request's but are valid, so nothing is taken over and the same
  // object returns.
  const whole = { output: [], tools: [], tool_choice: 'none', parallel_tool_calls: false, status: 'incomplete' }
  expect(repairResponseSnapshot(whole, request, 'completed')).toBe(whole)
})

test('a closing event without output gets the items that went before it', () => {
  const { budget, retained } = countingBudget()
  const rewrite = createSnapshotRewrite(request, budget)
  const item = (text: string) => ({
    type: 'message',
    role: 'assistant',
    status: 'completed',
    content: [{ type: 'output_text', text, annotations: [] }],
  })
  // The places come in reverse, 1 before 0, to show that the output is sorted by place and not by
  // arrival.
  const events = [1, 0].map((output_index) => ({
    type: 'response.output_item.done',
    output_index,
    item: item(`${output_index}`),
  }))
  expect(run(rewrite, events)).toEqual(events)
  expect(retained.retained_collectors).toBeGreaterThan(0)
  const [closing] = run(rewrite, [{ type: 'response.completed', response: { id: 'r' } }])
  expect(closing?.response).toEqual({ id: 'r', status: 'completed', output: [item('0'), item('1')], ...request })
  // The closing event itself frees the collected items, without a call of dispose.
  expect(retained.retained_collectors).toBe(0)

  // 600 items exceed the limit of 512. Once one is dropped the collector offers none, so the
  // response must stay without output instead of showing a part as the whole.
  const full = createSnapshotRewrite(request, budget)
  run(
    full,
    Array.from({ length: 600 }, (_, output_index) => ({
      type: 'response.output_item.done',
      output_index,
      item: item('a'),
    })),
  )
  const [incomplete] = run(full, [{ type: 'response.completed', response: { id: 'r' } }])
  expect(incomplete?.response).not.toHaveProperty('output')
  expect(retained.retained_collectors).toBe(0)
})

const added = (item: JsonObject) => ({ type: 'response.output_item.added', item })

// Without a second value the event must come back equal. A finished message without content is
// such a case: absent lists are filled only when an item is added.
test.each<[JsonObject, JsonObject | undefined]>([
  [added({ type: 'reasoning' }), added({ type: 'reasoning', summary: [] })],
  [added({ type: 'function_call' }), added({ type: 'function_call', arguments: '' })],
  [
    added({ type: 'message', content: [{ type: 'output_text', annotations: null }] }),
    added({ type: 'message', content: [{ type: 'output_text', annotations: [], text: '' }] }),
  ],
  [added({ type: 'message', content: [] }), undefined],
  [{ type: 'response.output_item.done', item: { type: 'message' } }, undefined],
  [
    { type: 'response.completed', response: { output: null } },
    { type: 'response.completed', response: { output: [] } },
  ],
])('missing lists in %j', (event, expected) => {
  expect(repairResponsesEventNullArrays(event)).toEqual(expected ?? event)
})

test('items without place or status get both, the same from start to end', () => {
  // Has an id but neither place nor status, so both have to come from the backfill.
  const call = (id: string) => ({ type: 'function_call', id })
  const events = [
    added(call('a')),
    added(call('b')),
    { type: 'response.output_item.done', item: call('a') },
    { type: 'response.completed', response: { status: 'completed', output: [call('a')] } },
  ]
  const out = run(rewriteEvents([createStatusBackfill()]), events)
  const facts = out.slice(0, 3).map((event) => [event.output_index, (event.item as JsonObject).status])
  // "b" takes place 1 while "a" is open, and the last event of "a" returns to place 0.
  expect(facts).toEqual([
    [0, 'in_progress'],
    [1, 'in_progress'],
    [0, 'completed'],
  ])
  expect(out[3]?.response).toMatchObject({ output: [{ status: 'completed' }] })
})

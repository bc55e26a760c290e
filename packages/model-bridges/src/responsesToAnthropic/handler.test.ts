/*
 * Runs the handler against scripted Anthropic event streams and checks the events, or the JSON
 * body, that the agent gets back. `start`, `block`, `stop` and `end` build what the upstream says,
 * `send` puts it through a new handler, and `itemsOf` and `lastOf` read the outcome. The last test
 * talks to a model server instead, because it needs two requests in which the second carries the
 * output of the first.
 */
import { expect, test } from 'vitest'
import { modelServer } from '../../../../e2e/support/modelServer'
import { ask, silentLogger, type Upstream, type UpstreamAnswer, upstream } from '../shared/bridge.testing'
import type { JsonObject } from '../types'
import { createResponsesAnthropicHandler } from './handler'
import { unpackThinking } from './thinkingBlocks'

/**
 * Two tools are named `run`, one of them inside `ns`, so an answer is right only if it tells `run`
 * and `ns__run` apart. `edit` is a custom tool, whose input reaches the agent as plain text and
 * not as JSON arguments.
 */
const TOOLS = [
  { type: 'function', name: 'run' },
  {
    type: 'namespace',
    name: 'ns',
    tools: [
      { type: 'function', name: 'run' },
      { type: 'custom', name: 'edit' },
    ],
  },
  { type: 'tool_search' },
]

/**
 * The agent's own credential goes along in each request, so that a test can look for it in what
 * went upstream. `more` is spread last and can replace a default, as `{ stream: false }` does.
 */
const send = (source: Upstream, more: JsonObject = {}) =>
  ask(
    createResponsesAnthropicHandler({
      upstreamBase: 'https://a.example/v1',
      headers: { 'X-Api-Key': 'route' },
      fetch: source.fetch,
      logger: silentLogger,
    }),
    '/responses',
    { model: 'm', input: 'go', stream: true, tools: TOOLS, ...more },
    { authorization: 'Bearer agent' },
  )

/**
 * The input is counted in three separate parts here, 5 + 100 + 20, and the response has to give
 * their sum, 125.
 */
const start = {
  type: 'message_start',
  message: {
    id: 'msg_1',
    model: 'm-1',
    usage: { input_tokens: 5, cache_read_input_tokens: 100, cache_creation_input_tokens: 20, output_tokens: 1 },
  },
}
/**
 * The 7 output tokens take the place of the 1 in `start`; they are not added to it.
 */
const end = (stop_reason: string) => [
  {
    type: 'message_delta',
    delta: { stop_reason },
    usage: { output_tokens: 7, output_tokens_details: { thinking_tokens: 3 } },
  },
  { type: 'message_stop' },
]
/**
 * Opens a block and leaves it open. The stop event is a step of its own, so that tests can
 * interleave blocks or break off inside one.
 */
const block = (index: number, content_block: JsonObject, ...deltas: JsonObject[]) => [
  { type: 'content_block_start', index, content_block },
  ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
]
const stop = (index: number) => ({ type: 'content_block_stop', index })
const json = (partial_json: string) => ({ type: 'input_json_delta', partial_json })
/**
 * The call id comes from the name, so `ns__edit` is expected back as call id `c_ns__edit`.
 */
const tool = (name: string) => ({ type: 'tool_use', id: `c_${name}`, name, input: {} })

const itemsOf = (events: readonly JsonObject[], type: string) =>
  events.filter((event) => event.type === type).map((event) => event.item as JsonObject)
/**
 * The closing event carries the whole response, so most checks need no other event.
 */
const lastOf = (events: readonly JsonObject[]) => {
  const last = events.at(-1)
  return { type: last?.type, response: last?.response as JsonObject }
}

// Blocks 2, 3 and 4 are open at the same time and stop in the order 2, 4, 3, yet the output must
// follow the block numbers. Block 5 gets no argument text at all, and block 7 is a text that stays
// empty.
test('an answer with everything in it', async () => {
  const source = upstream({
    events: [
      start,
      ...block(
        0,
        { type: 'thinking', thinking: '' },
        { type: 'thinking_delta', thinking: 'h' },
        { type: 'thinking_delta', thinking: 'm' },
        { type: 'signature_delta', signature: 'sig' },
      ),
      stop(0),
      ...block(1, { type: 'redacted_thinking', data: 'x' }),
      stop(1),
      { type: 'ping' },
      ...block(
        2,
        { type: 'text', text: '' },
        { type: 'text_delta', text: '' },
        { type: 'text_delta', text: 'Hé' },
        { type: 'text_delta', text: 'y' },
      ),
      ...block(3, tool('run'), json(''), json('{"a"'), json(':1}')),
      ...block(4, tool('ns__edit'), json('{"input":"p\\n'), json('q"}')),
      stop(2),
      stop(4),
      stop(3),
      ...block(5, tool('ns__run')),
      stop(5),
      ...block(6, tool('tool_search'), json('{"query":"x"}')),
      stop(6),
      ...block(7, { type: 'text', text: '' }),
      stop(7),
      ...end('tool_use'),
    ],
  })
  const { events } = await send(source)
  // Sequence numbers start at 0 and have no gaps, also across interleaved blocks.
  expect(events.map((event) => event.sequence_number)).toEqual(events.map((_, index) => index))
  const call = { type: 'function_call', status: 'completed', name: 'run' }
  // An item id is made of a prefix for its kind, the message id and the block index, so the call
  // in block 3 of `msg_1` is `fc_msg_1_3`. Block 4 sends its text wrapped as `{"input": ...}` in
  // two pieces, and the item holds only the unwrapped text with a real line break. Block 5 without
  // argument text gives `{}`, which still parses as JSON.
  const expected = [
    {
      id: 'rs_msg_1_0',
      type: 'reasoning',
      summary: [{ type: 'summary_text', text: 'hm' }],
      encrypted_content: expect.any(String),
    },
    { id: 'rs_msg_1_1', type: 'reasoning', summary: [], encrypted_content: expect.any(String) },
    {
      id: 'msg_msg_1_2',
      type: 'message',
      role: 'assistant',
      status: 'completed',
      content: [{ type: 'output_text', text: 'Héy', annotations: [] }],
    },
    { ...call, id: 'fc_msg_1_3', call_id: 'c_run', arguments: '{"a":1}' },
    {
      id: 'ctc_msg_1_4',
      type: 'custom_tool_call',
      status: 'completed',
      call_id: 'c_ns__edit',
      name: 'edit',
      namespace: 'ns',
      input: 'p\nq',
    },
    { ...call, id: 'fc_msg_1_5', call_id: 'c_ns__run', namespace: 'ns', arguments: '{}' },
    {
      id: 'tsc_msg_1_6',
      type: 'tool_search_call',
      status: 'completed',
      call_id: 'c_tool_search',
      execution: 'client',
      arguments: { query: 'x' },
    },
  ]
  const { type, response } = lastOf(events)
  expect({ type, output: response.output }).toEqual({ type: 'response.completed', output: expected })
  // Eight blocks give seven done items, since the empty text of block 7 yields none.
  expect(itemsOf(events, 'response.output_item.done')).toHaveLength(expected.length)
  // Total tokens are 125 in and 7 out, 132. The cached counts are part of the 125 and are listed
  // again as details.
  expect(response).toMatchObject({
    id: 'msg_1',
    model: 'm-1',
    usage: {
      input_tokens: 125,
      output_tokens: 7,
      total_tokens: 132,
      input_tokens_details: { cached_tokens: 100, cache_write_tokens: 20 },
      output_tokens_details: { reasoning_tokens: 3 },
    },
  })
  // What is packed into `encrypted_content` must come back unchanged, signature included, or the
  // thinking could not be returned in a later turn. It is unpacked for `m`, the model asked for,
  // although the upstream called itself `m-1`.
  expect((response.output as JsonObject[]).slice(0, 2).map((item) => unpackThinking(item, 'm'))).toEqual([
    { type: 'thinking', thinking: 'hm', signature: 'sig' },
    { type: 'redacted_thinking', data: 'x' },
  ])
  // The base ends in `/v1` and the default path begins with it, but the address has it once.
  expect(source.requests[0]).toMatchObject({
    address: 'https://a.example/v1/messages',
    headers: { 'x-api-key': 'route' },
  })
  expect(JSON.stringify(source.requests)).not.toContain('agent')
})

/**
 * A call whose arguments stop at `{"a":`, with its block still open.
 */
const half = [start, ...block(0, tool('run'), json('{"a":'))]

// Each case begins well or not at all and then goes wrong in its own way. In the "anew" case a
// second `message_start` arrives inside the open call, and the proper ending after it must not
// rescue the response.
test.each<[string, Partial<UpstreamAnswer>, string]>([
  ['the stream ends in the middle of a call', { events: half }, 'ended the stream'],
  ['the connection breaks', { events: half, failure: new Error('reset') }, 'reset'],
  [
    'an error comes after a call began',
    { events: [...half, { type: 'error', error: { type: 'overloaded_error', message: 'busy' } }] },
    'busy',
  ],
  ['the message begins anew', { events: [...half, start, ...half.slice(1), stop(0), ...end('tool_use')] }, 'anew'],
  ['an event is cut', { text: `data: ${JSON.stringify(start)}\n\ndata: {"type":"content` }, 'malformed'],
  [
    'the answer is JSON with an error',
    { type: 'application/json', text: '{"error":{"message":"no"}}' },
    '{"error":{"message":"no"}}',
  ],
])('%s: the response fails and no call is done', async (_, answer, message) => {
  const { events } = await send(upstream(answer))
  const { type, response } = lastOf(events)
  expect({ type, error: response.error }).toEqual({
    type: 'response.failed',
    error: { code: 'server_error', message: expect.stringContaining(message) },
  })
  // An agent may run a call once its item is done, so half-written arguments must not get that
  // far.
  expect(itemsOf(events, 'response.output_item.done')).toEqual([])
  // Without a stream no status has gone out before the failure is known, so the same fault can be
  // told as 502.
  expect((await send(upstream(answer), { stream: false })).status).toBe(502)
})

// The last column is the number of done items. Both call blocks are closed before the stop reason
// arrives, so their done events have to wait for it: under `max_tokens` and `refusal` neither call
// may come through, under `end_turn` both do.
test.each([
  ['max_tokens', 'response.incomplete', 'max_output_tokens', 0],
  ['refusal', 'response.failed', undefined, 0],
  ['end_turn', 'response.completed', undefined, 2],
])('calls cut off with stop reason %s', async (reason, expected, detail, done) => {
  const { events } = await send(
    upstream({ events: [...half, stop(0), ...block(1, tool('run')), stop(1), ...end(reason)] }),
  )
  const { type, response } = lastOf(events)
  expect([type, (response.incomplete_details as JsonObject | undefined)?.reason]).toEqual([expected, detail])
  expect(itemsOf(events, 'response.output_item.done')).toHaveLength(done)
})

test('what the model refuses is said in the provider’s words, and Codex does not ask again', async () => {
  const stop_details = { type: 'refusal', category: 'cyber', explanation: 'Against the usage policy' }
  const refused = { type: 'message_delta', delta: { stop_reason: 'refusal', stop_details } }
  const answer = { events: [start, refused, { type: 'message_stop' }] }
  const { type, response } = lastOf((await send(upstream(answer))).events)
  const error = { code: 'invalid_prompt', message: 'Against the usage policy' }
  expect([type, response.error]).toEqual(['response.failed', error])
  // A refusal gets 400 where the broken streams above get 502; the handler chooses by the error
  // code.
  expect((await send(upstream(answer), { stream: false })).status).toBe(400)
})

test('a refusal keeps its status, and a full context is told in the way that makes the agent shorten it', async () => {
  const refused = (status: number, type: string, message: string) =>
    upstream({
      status,
      text: JSON.stringify({ type: 'error', error: { type, message } }),
      extra: { 'retry-after': '3' },
    })
  const busy = await send(refused(429, 'rate_limit_error', 'slow'))
  expect([busy.status, busy.headers.get('retry-after'), JSON.parse(busy.text)]).toEqual([
    429,
    '3',
    { error: { type: 'rate_limit_error', code: 'rate_limit_error', message: 'slow' } },
  ])
  // The same kind of upstream refusal as the 429 above, but its message tells of a full context,
  // so the agent gets a failed response in the stream and no plain error body.
  const full = await send(refused(400, 'invalid_request_error', 'prompt is too long: 9 > 8'))
  expect(lastOf(full.events).response.error).toMatchObject({ code: 'context_length_exceeded' })
  // The image has only a `file_id`, which cannot be translated. That is found before anything goes
  // upstream, so the answer is plain JSON with 400 although a stream was asked for.
  const unsupported = await send(upstream({}), {
    input: [{ role: 'user', content: [{ type: 'input_image', file_id: 'f' }] }],
  })
  expect([unsupported.status, JSON.parse(unsupported.text).error.message]).toEqual([400, 'input_image.file_id'])
})

test('a turn with a model server: thinking goes back with the results', async () => {
  // The entry for the tool result stands first although it serves the second request, whose input
  // holds both `go` and `fine`.
  const model = await modelServer([
    { toolResult: 'fine', answer: { text: ['all ', 'done'] } },
    { user: 'go', answer: { thinking: 'hm', text: 'now', toolCalls: [{ name: 'ns__run', input: { a: 1 } }] } },
  ])
  try {
    const handler = createResponsesAnthropicHandler({
      upstreamBase: model.url,
      headers: {},
      fetch,
      logger: silentLogger,
    })
    const request = { model: 'm', tools: TOOLS, reasoning: { effort: 'low' } }
    const first = await ask(handler, '/responses', { ...request, input: 'go', stream: true })
    const output = lastOf(first.events).response.output as JsonObject[]
    // The first output goes back as it came, and the result is tied to its last item, the call, by
    // `call_id`.
    const input = [...output, { type: 'function_call_output', call_id: output.at(-1)?.call_id, output: 'fine' }]
    const second = await ask(handler, '/responses', { ...request, input: [{ role: 'user', content: 'go' }, ...input] })
    expect(JSON.parse(second.text)).toMatchObject({
      status: 'completed',
      output: [{ content: [{ text: 'all done' }] }],
    })
    expect(model.requests[1]?.body.thinking.type).toBe('enabled')
    // Message 0 is the user's `go`. The three output items after it have to arrive as one
    // assistant message with the thinking ahead of the call, as the Messages API wants it when
    // thinking is on.
    expect(model.requests[1]?.body.messages[1].content.map((part: JsonObject) => part.type)).toEqual([
      'thinking',
      'text',
      'tool_use',
    ])
  } finally {
    // Stands in `finally` so that a failed check does not leave the server running.
    await model.close()
  }
})

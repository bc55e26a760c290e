/*
 * Feeds scripted Responses events through the handler and compares the Anthropic events, or the
 * whole JSON message, that come out. Small builders make the upstream events, send wires a
 * provider with the prefix 'p/' to a scripted upstream, and blocksOf folds the resulting stream
 * into one string for each block while it checks the order of the events. Failures are run both as
 * a stream and as a whole answer, since the first reports them in an event and the second in the
 * status. The last test uses a model server and the real fetch instead.
 */
import { expect, test } from 'vitest'
import { modelServer } from '../../../../e2e/support/modelServer'
import { ask, silentLogger, type Upstream, type UpstreamAnswer, upstream } from '../shared/bridge.testing'
import { shortToolName } from '../shared/shortHash'
import type { JsonObject } from '../types'
import { createResponsesHandler } from './handler'
import type { ProviderConfiguration } from './types'

/**
 * At 85 characters this name stands for tools whose names are shortened on the way to the upstream
 * and must come back in full.
 */
const LONG = `mcp__${'x'.repeat(80)}`

const handlerOf = (fetch: Upstream['fetch'], more: Partial<ProviderConfiguration> = {}) =>
  createResponsesHandler({
    providers: [
      {
        prefix: 'p/',
        wireProtocol: 'openai-responses',
        upstreamBase: 'https://a.example/v1',
        buildHeaders: () => ({ authorization: 'Bearer route' }),
        ...more,
      },
    ],
    fetch,
    logger: silentLogger,
  })

/**
 * The agent's own key is the word 'agent', so a test can search the upstream's requests for it.
 * Fields in body replace the defaults, which is how a test turns streaming off or offers other
 * tools.
 */
const send = (source: Upstream, body: JsonObject = {}, more: Partial<ProviderConfiguration> = {}) =>
  ask(
    handlerOf(source.fetch, more),
    '/v1/messages?beta=true',
    { model: 'p/m', stream: true, messages: [{ role: 'user', content: 'go' }], tools: [{ name: LONG }], ...body },
    { 'x-api-key': 'agent' },
  )

const created = { type: 'response.created', response: { id: 'r', model: 'm-1' } }
const added = (output_index: number, item: JsonObject) => ({ type: 'response.output_item.added', output_index, item })
const done = (output_index: number, item: JsonObject = {}) => ({
  type: 'response.output_item.done',
  output_index,
  item,
})
const text = (output_index: number, delta: string) => ({ type: 'response.output_text.delta', output_index, delta })
const args = (output_index: number, delta: string) => ({
  type: 'response.function_call_arguments.delta',
  output_index,
  delta,
})
const summary = (output_index: number, delta: string) => ({
  type: 'response.reasoning_summary_text.delta',
  output_index,
  delta,
})
/**
 * The input total includes the cached parts: 125 less 100 read and 20 written leaves the 5 fresh
 * tokens that the agent is told of.
 */
const completed = {
  type: 'response.completed',
  response: {
    usage: {
      input_tokens: 125,
      output_tokens: 7,
      input_tokens_details: { cached_tokens: 100, cache_write_tokens: 20 },
    },
  },
}
const call = (id: string, name = 'run') => ({ type: 'function_call', call_id: id, name })

/** Each block of a stream as its type and what its deltas add up to. The order of the events must be the published one. */
function blocksOf(events: readonly JsonObject[]): string[] {
  const blocks: string[] = []
  let open: unknown
  for (const event of events) {
    if (event.type === 'content_block_start') {
      // A block may start only when no other is open, and its index must be the count of the
      // blocks before it.
      expect([open, event.index]).toEqual([undefined, blocks.length])
      const start = event.content_block as JsonObject
      open = event.index
      // Tool blocks show their id and name, as in 'tool_use 1 run: ', while text and thinking have
      // no id and show just their type.
      blocks.push(`${start.type}${start.id ? ` ${start.id} ${start.name}` : ''}: `)
    } else if (event.type === 'content_block_delta') {
      expect(event.index).toBe(open)
      const { text, thinking, partial_json, signature } = event.delta as Record<string, string>
      // A signature is put in angle brackets, so that it can't be taken for text of the block.
      blocks[Number(open)] += text ?? thinking ?? partial_json ?? `<${signature}>`
    } else if (event.type === 'content_block_stop') {
      expect(event.index).toBe(open)
      open = undefined
    }
  }
  // A block left without its stop event adds 'open' to the list, which makes the comparison fail.
  return open === undefined ? blocks : [...blocks, 'open']
}

// Each case has a title, the upstream events, the expected blocks and the stop reason. Items that
// are repeated whole at their end must add nothing to what their deltas brought. Calls that grow
// side by side have to come out one after the other, and text that arrives after a call has begun
// lands in a new block behind the calls. Where the output index is taken away, the item id decides
// which call a fragment belongs to.
test.each<[string, JsonObject[], string[], string]>([
  [
    'thinking, then text after blank lines',
    [
      added(0, { type: 'reasoning' }),
      { type: 'response.reasoning_summary_part.added', output_index: 0, summary_index: 0 },
      summary(0, 'a'),
      { type: 'response.reasoning_summary_part.added', output_index: 0, summary_index: 1 },
      summary(0, 'b'),
      done(0, { type: 'reasoning', encrypted_content: 'enc' }),
      added(1, { type: 'message' }),
      added(1, { type: 'function_call' }),
      text(1, '\n'),
      text(1, ''),
      text(1, ' x'),
      text(1, 'y'),
      done(1, { type: 'message', content: [{ type: 'output_text', text: '\n xy' }] }),
    ],
    ['thinking: a\n\nb<p/responses-reasoning:enc>', 'text: \n xy'],
    'end_turn',
  ],
  [
    'reasoning that shows nothing',
    [added(0, { type: 'reasoning' }), done(0, { type: 'reasoning', summary: [], encrypted_content: 'enc' })],
    ['thinking: <p/responses-reasoning:enc>'],
    'end_turn',
  ],
  [
    'a text that a call interrupts, and calls that grow side by side',
    [
      added(0, { type: 'message' }),
      text(0, 'a'),
      added(1, call('1')),
      added(2, call('2')),
      args(1, '{"a'),
      args(2, '{"b":'),
      text(0, 'late'),
      args(1, '":1}'),
      args(2, '2}'),
      done(2, { ...call('2'), arguments: '{"b":2}' }),
      done(1, { ...call('1'), arguments: '{"a":1}' }),
    ],
    ['text: a', 'tool_use 1 run: {"a":1}', 'tool_use 2 run: {"b":2}', 'text: late'],
    'tool_use',
  ],
  [
    'events that do not say where they belong',
    [
      added(0, { type: 'message' }),
      text(0, 'a'),
      done(0, { type: 'message' }),
      added(1, { ...call('1'), id: 'one' }),
      added(2, { ...call('2'), id: 'two' }),
      { ...args(2, '{"b":2}'), item_id: 'two' },
      { ...args(1, '{"a":1}'), item_id: 'one' },
      done(1, { ...call('1'), id: 'one' }),
      done(2, { ...call('2'), id: 'two' }),
    ].map(({ output_index: _, ...event }) => event),
    ['text: a', 'tool_use 1 run: {"a":1}', 'tool_use 2 run: {"b":2}'],
    'tool_use',
  ],
  [
    'items that only come whole, and a shortened name',
    [
      done(0, { type: 'message', content: [{ type: 'output_text', text: 'a' }] }),
      done(1, { ...call('1', shortToolName(LONG)), arguments: '{}' }),
    ],
    ['text: a', `tool_use 1 ${LONG}: {}`],
    'tool_use',
  ],
])('%s', async (_, events, blocks, reason) => {
  const answer = await send(upstream({ events: [created, ...events, completed] }))
  expect(blocksOf(answer.events)).toEqual(blocks)
  // The agent reads the name it asked for, prefix included, and not the 'm-1' that the upstream
  // reports.
  expect(answer.events[0]).toMatchObject({ type: 'message_start', message: { id: 'r', model: 'p/m' } })
  expect(answer.events.slice(-2)).toEqual([
    {
      type: 'message_delta',
      delta: { stop_reason: reason, stop_sequence: null },
      usage: { input_tokens: 5, output_tokens: 7, cache_read_input_tokens: 100, cache_creation_input_tokens: 20 },
    },
    { type: 'message_stop' },
  ])
})

/**
 * The arguments stop at '{"a":', so a closed block here would hand the agent a call with broken
 * input.
 */
const half = [created, added(0, call('1')), args(0, '{"a":')]

// Each case gives the upstream's answer, then the type and a part of the message of the expected
// error. The codes of the upstream decide the type where they are known; without one it is
// 'api_error'.
test.each<[string, Partial<UpstreamAnswer>, string, string]>([
  ['the stream ends in the middle of a call', { events: half }, 'api_error', 'ended the stream'],
  ['the connection breaks', { events: half, failure: new Error('reset') }, 'api_error', 'reset'],
  [
    'the response fails',
    {
      events: [
        ...half,
        { type: 'response.failed', response: { error: { code: 'rate_limit_exceeded', message: 'slow' } } },
      ],
    },
    'rate_limit_error',
    'slow',
  ],
  [
    'an error event',
    { events: [...half, { type: 'error', code: 'server_is_overloaded', message: 'busy' }] },
    'overloaded_error',
    'busy',
  ],
  [
    'no credit, after which waiting would not help',
    {
      events: [
        ...half,
        { type: 'response.failed', response: { error: { code: 'insufficient_quota', message: 'check your plan' } } },
      ],
    },
    'invalid_request_error',
    'check your plan (insufficient_quota)',
  ],
  ['an error without type', { events: [...half, { error: { message: 'odd' } }] }, 'api_error', 'odd'],
  [
    'an error as JSON',
    { type: 'application/json', text: '{"error":"no"}' },
    'api_error',
    'upstream returned HTTP 200 but produced no translatable SSE events (content-type: application/json; body: {"error":"no"})',
  ],
])('%s: the message fails and no call is closed', async (_, answer, type, message) => {
  const { events } = await send(upstream(answer))
  expect(events.at(-1)).toEqual({ type: 'error', error: { type, message: expect.stringContaining(message) } })
  // The end of a block is what tells the agent that a call is complete, so the open call must stay
  // open.
  expect(events.map((event) => event.type)).not.toContain('content_block_stop')
  // Without a stream the status is still free to choose: 400 for a request that is itself at
  // fault, 502 for the other failures.
  const whole = await send(upstream(answer), { stream: false })
  expect(whole.status).toBe(type === 'invalid_request_error' ? 400 : 502)
})

// Unlike a call, a text is usable when cut short, so its block gets a proper end and the error
// follows.
test('a text that breaks off is closed before the error', async () => {
  const { events } = await send(upstream({ events: [created, text(0, 'a')] }))
  expect(events.slice(-2).map((event) => event.type)).toEqual(['content_block_stop', 'error'])
})

// An incomplete response is no error: the text so far is kept, and the reason only changes the
// stop reason.
test.each([
  [{ reason: 'max_output_tokens' }, 'max_tokens'],
  [{ reason: 'content_filter' }, 'refusal'],
])('an incomplete response: %j', async (incomplete_details, reason) => {
  const incomplete = { type: 'response.incomplete', response: { incomplete_details } }
  const { text: whole } = await send(upstream({ events: [created, text(0, 'a'), incomplete] }), { stream: false })
  expect(JSON.parse(whole)).toMatchObject({ stop_reason: reason, content: [{ type: 'text', text: 'a' }] })
})

test('a search gets the pages that its answer names only beside the text', async () => {
  const annotations = [
    { type: 'url_citation', url: 'https://a.example', title: '1' },
    { type: 'url_citation', url: 'https://b.example', title: 'B' },
    { type: 'url_citation', url: 'https://a.example', title: '1' },
  ]
  // The search item holds just the query. The pages turn up later, as annotations of the answer's
  // text.
  const events = [
    created,
    done(0, { type: 'web_search_call', action: { type: 'search', query: 'news' } }),
    text(1, 'a'),
    done(1, { type: 'message', content: [{ type: 'output_text', text: 'a', annotations }] }),
    completed,
  ]
  const tools = [{ type: 'web_search_20250305', name: 'web_search' }]
  const page = (url: string, title: string) => ({ type: 'web_search_result', url, title })
  const whole = await send(upstream({ events }), { tools, stream: false })
  // Three citations give two pages, as the first address occurs twice. The title '1' is only the
  // number of a citation, so the address takes its place, while 'B' is kept. The stop reason stays
  // 'end_turn', because the agent has no call to run.
  expect(JSON.parse(whole.text)).toMatchObject({
    stop_reason: 'end_turn',
    content: [
      { type: 'text', text: 'a' },
      { type: 'server_tool_use', id: 'srvtoolu_1', input: { query: 'news' } },
      {
        type: 'web_search_tool_result',
        tool_use_id: 'srvtoolu_1',
        content: [page('https://a.example', 'https://a.example'), page('https://b.example', 'B')],
      },
    ],
  })
  // The default tools hold no web search, so the same events yield the text alone.
  expect(blocksOf((await send(upstream({ events }))).events)).toEqual(['text: a'])
})

test('a refusal reaches the agent in its own form', async () => {
  const source = upstream({ status: 401, text: '{"error":{"message":"expired"}}' })
  const answer = await send(source)
  expect([answer.status, JSON.parse(answer.text)]).toEqual([
    401,
    { type: 'error', error: { type: 'authentication_error', message: 'expired' } },
  ])
  // The agent's key may not travel on to the upstream, neither in a header nor in the body.
  expect(JSON.stringify(source.requests)).not.toContain('agent')

  // The words 'too much' don't mention the prompt; the code alone has to bring in the phrase that
  // the agent looks for.
  const full = upstream({ status: 400, text: '{"error":{"code":"context_length_exceeded","message":"too much"}}' })
  expect((await send(full)).text).toContain('prompt is too long')
  // Here the headers can't be built, so the refusal comes from the bridge itself: a 503 that asks
  // for another try after one second, with the error's own message.
  const pending = Object.assign(new Error('wait'), { code: 'owner_boundary_pending' })
  const refused = await send(full, {}, { buildHeaders: () => Promise.reject(pending) })
  expect([refused.status, refused.headers.get('retry-after'), JSON.parse(refused.text).error]).toEqual([
    503,
    '1',
    { type: 'owner_boundary_pending', code: 'owner_boundary_pending', message: 'wait' },
  ])
})

test('later system messages become the words of the user where the upstream wants that', async () => {
  const refusal = { status: 400, text: '{"error":{"message":"System message must be at the beginning"}}' }
  // The first request is refused and the second one answered, so the test passes only if the
  // handler asks again by itself.
  const source = upstream(refusal, { events: [created, text(0, 'a'), completed] })
  const messages = [
    { role: 'user', content: 'go' },
    { role: 'system', content: 'rule' },
  ]
  expect((await send(source, { messages })).events.at(-1)).toEqual({ type: 'message_stop' })
  const roles = source.requests.map(({ body }) => (body.input as JsonObject[]).map((item) => item.role))
  // The first try sends the rule as 'developer', the second as 'user', in the same place behind
  // the first message.
  expect(roles).toEqual([
    ['user', 'developer'],
    ['user', 'user'],
  ])
})

test('a turn with a model server, token counts, and a model that nobody serves', async () => {
  const model = await modelServer([
    { toolResult: 'fine', answer: { text: ['all ', 'done'] } },
    { user: 'go', answer: { text: 'now', toolCalls: [{ name: 'run', input: { a: 1 } }] } },
  ])
  try {
    const handler = handlerOf(fetch, { upstreamBase: `${model.url}/v1` })
    const request = { model: 'p/m', tools: [{ name: 'run' }] }
    const messages = [{ role: 'user', content: 'go' }]
    const { content } = JSON.parse((await ask(handler, '/v1/messages', { ...request, messages })).text)
    // The text 'now' is the first block, so the call and its id are in the second.
    const result = { role: 'user', content: [{ type: 'tool_result', tool_use_id: content[1].id, content: 'fine' }] }
    const more = [...messages, { role: 'assistant', content }, result]
    const second = await ask(handler, '/v1/messages', { ...request, stream: true, messages: more })
    expect(blocksOf(second.events)).toEqual(['text: all done'])

    // This request names no model. Counting works all the same, because it is answered before a
    // provider is looked for.
    expect((await ask(handler, '/v1/messages/count_tokens?beta=true', { messages })).text).toBe('{"input_tokens":1}')
    // The name 'other' lacks the prefix 'p/', so no provider fits.
    expect((await ask(handler, '/v1/messages', { model: 'other' })).status).toBe(404)
  } finally {
    // The server is closed even when an expectation above fails.
    await model.close()
  }
})

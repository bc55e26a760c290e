/*
 * Runs answerWithChat from request to result against a fake fetch that plays the upstream's
 * frames. Small builders write the chat chunks, answer sends a request over them, and eventsOf
 * with assemble gathers the events into output items; outcome joins these steps and shortens the
 * items for comparison. A large table covers how frames become items and how the stream ends. The
 * tests after it take up call ids, usage, errors, answers in one piece, and provider data that has
 * to return to its sender.
 */
import { expect, test } from 'vitest'
import { silentLogger } from '../shared/bridge.testing'
import { objectsOf } from '../shared/json'
import type { JsonObject } from '../types'
import { answerWithChat, type BridgeAnswer, type ResponsesChatOptions } from './answer'
import { assemble, framesFetch, inShort } from './answers.testing'

/**
 * One chunk with a single choice; the finish reason stays null until the closing chunk. The model
 * is "m-2" while requests ask for "m", which lets the usage test see that the response reports the
 * upstream's name.
 */
const delta = (value: JsonObject, finish_reason: string | null = null) => ({
  id: 'c1',
  model: 'm-2',
  choices: [{ index: 0, delta: value, finish_reason }],
})
/**
 * Undefined stands for a field that the upstream leaves out, as later pieces of a call do with id
 * and name. The arguments are a piece of JSON text and need not parse by themselves.
 */
const call = (index: number | undefined, id: string | undefined, name: string | undefined, args?: string) =>
  delta({ tool_calls: [{ index, id, type: 'function', function: { name, arguments: args } }] })
const stop = delta({}, 'stop')
const calls = delta({}, 'tool_calls')

/**
 * "exec" is also the start of "exec_command", so a name arriving in pieces cannot be settled at
 * "exec" by a mere match. The rest stand for the other kinds of tool: the namespaced one is called
 * "agents__spawn" by the upstream and shows as "agents/spawn" in the shortened items.
 */
const tools = [
  { type: 'function', name: 'exec', parameters: {} },
  { type: 'function', name: 'exec_command', parameters: {} },
  { type: 'custom', name: 'apply_patch' },
  { type: 'tool_search', execution: 'client' },
  { type: 'namespace', name: 'agents', tools: [{ type: 'function', name: 'spawn', parameters: {} }] },
]

/**
 * Both overrides are spread last, so a test can switch off streaming, supply its own input, or
 * replace fetch, in which case the frames go unused.
 */
async function answer(
  frames: readonly unknown[],
  request: JsonObject = {},
  options: Partial<ResponsesChatOptions> = {},
) {
  const body = { model: 'm', input: 'hi', stream: true, tools, ...request }
  const answered = await answerWithChat(
    { reqId: 'r', body, headers: {} },
    { upstreamBase: 'http://up/v1', headers: {}, logger: silentLogger, fetch: framesFetch(frames), ...options },
  )
  return answered
}

/**
 * Fails with the JSON answer in the message, so that an unexpected refusal shows its reason. The
 * lists are flattened, since how events are grouped does not matter to these tests.
 */
async function eventsOf(answered: BridgeAnswer) {
  if (!('events' in answered)) throw new Error(`no stream but ${JSON.stringify(answered)}`)
  const events: JsonObject[] = []
  for await (const some of answered.events) events.push(...some)
  return events
}

/**
 * The end is the last event's type without its prefix: "response.completed" becomes "completed".
 */
async function outcome(frames: readonly unknown[]) {
  const { items, last } = assemble(await eventsOf(await answer(frames)))
  return { items: items.map(inShort), end: String(last.type).slice('response.'.length), last }
}

// Each row has a name, the frames, the expected items and the end. An Error among the frames
// breaks the connection, and a string is sent as it stands. A list of one text is a message, while
// a call lists its type, id, name and arguments. The think tags in pieces join to "<think>a <b>
// c</think>" and "Text </think>" with line breaks around them: the breaks go, the inner "<b>"
// stays in the reasoning, and the second closing tag remains text.
test.each<[string, unknown[], unknown[], string]>([
  [
    'text in pieces, with empty ones',
    [delta({ role: 'assistant', content: '' }), delta({ content: 'Hel' }), delta({}), delta({ content: 'lo' }), stop],
    [['Hello']],
    'completed',
  ],
  [
    'reasoning fields before text',
    [delta({ reasoning_content: 'hm' }), delta({ reasoning: ' so' }), delta({ content: 'Yes' }), stop],
    [{ thinks: ['hm so'] }, ['Yes']],
    'completed',
  ],
  [
    'the same reasoning under two names',
    [delta({ reasoning_content: 'hm', reasoning: 'hm' }), delta({ content: 'Yes' }), stop],
    [{ thinks: ['hm'] }, ['Yes']],
    'completed',
  ],
  [
    'think tags in pieces',
    [...['\n<th', 'ink>a <', 'b> c</thi', 'nk>\n', '\nText </think>'].map((content) => delta({ content })), stop],
    [{ thinks: ['a <b> c'] }, ['Text </think>']],
    'completed',
  ],
  [
    'a tag that is none',
    [delta({ content: '<thi' }), delta({ content: 's> is html' }), stop],
    [['<this> is html']],
    'completed',
  ],
  [
    'think tags that a tool call ends',
    [delta({ content: '<think>run it' }), call(0, 'c1', 'exec_command', '{}'), calls],
    [{ thinks: ['run it'] }, ['function_call', 'c1', 'exec_command', '{}']],
    'completed',
  ],
  [
    'parts instead of text',
    [
      delta({ content: [{ type: 'thinking', thinking: [{ type: 'text', text: 'hm' }] }] }),
      delta({ content: [{ type: 'text', text: 'Yes' }] }),
      stop,
    ],
    [{ thinks: ['hm'] }, ['Yes']],
    'completed',
  ],
  [
    'parallel calls whose arguments come interleaved',
    [
      delta({ content: 'I look' }),
      call(0, 'a', 'exec_command', '{"cmd"'),
      call(1, 'b', 'agents__spawn', '{"n":'),
      call(0, undefined, undefined, ':"ls"}'),
      call(1, undefined, undefined, '1}'),
      calls,
    ],
    [
      ['I look'],
      ['function_call', 'a', 'exec_command', '{"cmd":"ls"}'],
      ['function_call', 'b', 'agents/spawn', '{"n":1}'],
    ],
    'completed',
  ],
  [
    'a name in pieces, and one that is the start of another',
    [
      call(0, 'a', 'exec'),
      call(0, undefined, '_command', '{}'),
      call(1, 'b', 'exec', '{"x":1}'),
      call(2, 'c', 'exec_command', '{}'),
      call(2, undefined, 'exec_command', ''),
      calls,
    ],
    [
      ['function_call', 'a', 'exec_command', '{}'],
      ['function_call', 'b', 'exec', '{"x":1}'],
      ['function_call', 'c', 'exec_command', '{}'],
    ],
    'completed',
  ],
  [
    'whole calls without index, and one without arguments',
    [call(undefined, 'a', 'exec_command', '{"a":1}'), call(undefined, 'b', 'agents__spawn'), calls],
    [
      ['function_call', 'a', 'exec_command', '{"a":1}'],
      ['function_call', 'b', 'agents/spawn', '{}'],
    ],
    'completed',
  ],
  [
    'whole calls under one and the same index',
    [call(0, 'a', 'exec_command', '{"a":1}'), call(0, 'b', 'exec_command', '{"b":1}'), calls],
    [
      ['function_call', 'a', 'exec_command', '{"a":1}'],
      ['function_call', 'b', 'exec_command', '{"b":1}'],
    ],
    'completed',
  ],
  [
    'whole calls without index and id',
    [
      call(undefined, undefined, 'exec_command', '{"a":1}'),
      call(undefined, undefined, 'exec_command', '{"b":1}'),
      calls,
    ],
    [
      ['function_call', expect.any(String), 'exec_command', '{"a":1}'],
      ['function_call', expect.any(String), 'exec_command', '{"b":1}'],
    ],
    'completed',
  ],
  [
    'free text and search, in the form the agent declared',
    [call(0, 'a', 'apply_patch', '{"input":"*** Begin\\n"}'), call(1, 'b', 'tool_search', '{"query":"x"}'), calls],
    [
      ['custom_tool_call', 'a', 'apply_patch', '*** Begin\n'],
      ['tool_search_call', 'b', undefined, { query: 'x' }],
    ],
    'completed',
  ],
  ['a refusal', [delta({ refusal: 'I ca' }), delta({ refusal: "n't" }), stop], [[{ refuses: "I can't" }]], 'completed'],
  ['a limit within text', [delta({ content: 'Hel' }), delta({}, 'length')], [['Hel']], 'incomplete'],
  // What is reported as done runs: half a patch must not.
  [
    'a limit within a call',
    [call(0, 'a', 'exec_command', '{}'), call(1, 'b', 'apply_patch', '{"input":"rm -rf /'), delta({}, 'length')],
    [['function_call', 'a', 'exec_command', '{}']],
    'incomplete',
  ],
  ['a stream that ends in mid-text', [delta({ content: 'Hel' })], [], 'failed'],
  ['a connection that breaks in a call', [call(0, 'a', 'exec_command', '{"cmd"'), new Error('reset')], [], 'failed'],
  [
    'a connection that breaks after the finish reason',
    [delta({ content: 'Hi' }), stop, new Error('reset')],
    [['Hi']],
    'completed',
  ],
  [
    'a closing mark without finish reason',
    [delta({ content: 'Hi' }), '[DONE]', new Error('late')],
    [['Hi']],
    'completed',
  ],
  ['a closing mark in the middle of a call', [call(0, 'a', 'exec_command', '{"cmd"'), '[DONE]'], [], 'failed'],
  ['a frame that is no JSON', [delta({ content: 'Hi' }), '{"choices":[', stop], [], 'failed'],
  ['no frame at all', [], [], 'failed'],
  [
    'an error behind the finish reason',
    [delta({ content: 'Hel' }), delta({}, 'length'), { error: { message: 'Token limit reached' } }],
    [['Hel']],
    'incomplete',
  ],
])('%s', async (_name, frames, items, end) => {
  // Only finished items count. "Hel" cut off by a length limit is closed and listed as incomplete,
  // but when the stream simply stops it is never finished, so the list is empty and the end is
  // "failed".
  const result = await outcome(frames)
  // Arrays must agree in length here, so a surplus item fails the test too.
  expect(result).toMatchObject({ items, end })
})

test('call ids: made up when there is none, and kept once the agent knows them', async () => {
  // The first call already has a full name and the start of its arguments before "late" arrives,
  // so it has been announced under a made-up id that must not change. The second has no arguments
  // yet when "in-time" comes, so that id can still be used.
  const { items } = await outcome([
    call(0, undefined, 'exec_command', '{'),
    call(0, 'late', undefined, '}'),
    call(1, undefined, 'agents__spawn'),
    call(1, 'in-time', undefined, '{}'),
    calls,
  ])
  // The made-up id joins the response id and the call's index, here 0.
  expect(items).toMatchObject([
    ['function_call', expect.stringMatching(/^call_resp_\w+_0$/), 'exec_command', '{}'],
    ['function_call', 'in-time', 'agents/spawn', '{}'],
  ])
})

test('usage comes after the finish reason, citations once', async () => {
  // The address is nested the way chat sends it; the response is expected to have it directly on
  // the annotation.
  const citation = { type: 'url_citation', url_citation: { url: 'http://a', title: 'A' } }
  // The usage chunk has no choices and follows the finish reason, so reading must go on after
  // "stop". The same citation is sent twice and expected once, and the one without an address is
  // dropped.
  const { last, items } = await outcome([
    delta({ content: 'Hi', annotations: [citation, { type: 'url_citation', title: 'no address' }] }),
    delta({ annotations: [citation] }),
    stop,
    {
      choices: [],
      usage: { prompt_tokens: 10, completion_tokens: 5, prompt_tokens_details: { cached_tokens: 8 } },
    },
    '[DONE]',
  ])
  expect(items).toEqual([['Hi']])
  // No total was sent: 15 is 10 + 5. The upstream gave no positions for the citation either, so
  // both indexes are 0.
  expect(last.response).toMatchObject({
    model: 'm-2',
    usage: { input_tokens: 10, output_tokens: 5, total_tokens: 15, input_tokens_details: { cached_tokens: 8 } },
    output: [
      {
        content: [
          { annotations: [{ type: 'url_citation', url: 'http://a', title: 'A', start_index: 0, end_index: 0 }] },
        ],
      },
    ],
  })
})

test.each([
  { error: { code: 500, message: 'failed to decode', type: 'server_error' } },
  { code: 500, message: 'failed to decode', type: 'server_error' },
])('an error in a line of its own, with the closing mark behind it: %j', async (told) => {
  // The raw line starts with "error:" in place of the usual "data:" field, once with the error
  // wrapped in an object and once bare.
  const line = Buffer.from(`error: ${JSON.stringify(told)}\n\n`)
  // The closing mark behind the error must not turn the failure into a completed answer, and the
  // text begun before it is not reported as an item.
  const { items, last } = await outcome([delta({ content: 'Hel' }), line, '[DONE]'])
  expect(items).toEqual([])
  expect(last.response).toMatchObject({ error: { code: 'server_error', message: 'failed to decode' } })
})

test.each([
  // Grok counts its thinking in the sum only, and on Azure more from the cache than there was.
  [{ completion_tokens: 2, prompt_tokens_details: { cached_tokens: 373 } }, 12],
  [{ completion_tokens: 342, prompt_tokens_details: { cached_tokens: 8 } }, 8],
])('all tokens are counted once: %j', async (counts, cached_tokens) => {
  // Both rows must give 354 - 12 = 342 output tokens. In the first, 2 completion tokens and 340 of
  // reasoning are counted apart and have to be added; in the second, 342 already includes them.
  // The first row's 373 cached tokens are cut down to the 12 of the input.
  const sum = { prompt_tokens: 12, total_tokens: 354, completion_tokens_details: { reasoning_tokens: 340 } }
  // Here the usage travels on the finishing chunk itself instead of in one of its own.
  const { last } = await outcome([delta({ content: 'Hi' }), { ...stop, usage: { ...sum, ...counts } }])
  expect(last.response).toMatchObject({
    usage: { input_tokens: 12, output_tokens: 342, total_tokens: 354, input_tokens_details: { cached_tokens } },
  })
})

// Each row gives the error, the HTTP status when no stream was asked for, and the code in the
// failed event. A numeric code such as 429 supplies the status; without one it is 502. The context
// length is recognised by the wording of the message alone.
test.each([
  [{ message: 'slow down', code: 429 }, 429, 'rate_limit_exceeded'],
  [{ message: "This model's maximum context length is 8192 tokens" }, 502, 'context_length_exceeded'],
  [{}, 502, 'server_error'],
  // The next call may fit its schema.
  [{ message: 'spoilt', type: 'invalid_request_error', code: 'tool_use_failed' }, 502, 'server_error'],
  // Trying again would change nothing.
  [{ message: 'not in your region', code: 403 }, 403, 'invalid_prompt'],
])('an error inside a 200 answer: %j', async (error, status, code) => {
  // The error stands between text and a regular finish, so neither the earlier "Hi" nor the later
  // "stop" may make this a success.
  const frames = [delta({ content: 'Hi' }), { error }, stop]
  const streamed = await answer(frames)
  // An error without a message gets this fixed text.
  const message = 'message' in error ? error.message : 'provider returned an error event'
  const { last, items } = assemble(await eventsOf(streamed))
  expect(last).toMatchObject({ type: 'response.failed', response: { error: { code, message } } })
  expect(items).toEqual([])

  // The upstream answered 200, but without a stream nothing has gone out before the end, so the
  // status can still tell of the failure.
  const whole = await answer(frames, { stream: false })
  expect(whole.status).toBe(status)
})

test('an answer in one piece serves both kinds of requests', async () => {
  // The whole message stands where a stream would have deltas, with the think tags complete in one
  // text.
  const message = { role: 'assistant', content: '<think>hm</think>Hi' }
  const completion = { model: 'm', choices: [{ index: 0, message, finish_reason: 'stop' }] }
  // Builds a new body for each call, because a stream can be read only once and this fetch serves
  // two requests.
  const fetch = async () => ({
    status: 200,
    headers: new Headers({ 'content-type': 'application/json' }),
    body: new Blob([JSON.stringify(completion)]).stream(),
  })
  const { items, last } = assemble(await eventsOf(await answer([], {}, { fetch })))
  expect(items.map(inShort)).toEqual([{ thinks: ['hm'] }, ['Hi']])
  const whole = await answer([], { stream: false }, { fetch })
  const json = 'json' in whole ? (whole.json as { output: JsonObject[] }) : undefined
  // The shortened forms are compared because each request gets a random response id of its own.
  expect(json?.output.map(inShort)).toEqual(items.map(inShort))
  expect(last.type).toBe('response.completed')
})

test('what an upstream sends along with its answer it gets back, and nobody else does', async () => {
  const extra_content = { google: { thought_signature: 'sig' } }
  const detail = (text: string, more = {}) => ({ type: 'reasoning.text', index: 0, text, ...more })
  // The two reasoning details share index 0 and must come back as one, "hm", with the signature
  // that only the second piece has. The encrypted detail arrives after the call and still has to
  // be kept.
  const frames = [
    delta({ reasoning: 'h', reasoning_details: [detail('h')] }),
    delta({ reasoning: 'm', reasoning_details: [detail('m', { signature: 's' })] }),
    delta({ tool_calls: [{ index: 0, id: 'a', extra_content, function: { name: 'exec', arguments: '{}' } }] }),
    delta({ reasoning_details: [{ type: 'reasoning.encrypted', id: 'a', data: 'x' }] }),
    calls,
  ]
  const { items } = assemble(await eventsOf(await answer(frames)))
  // Plays the agent's next turn: the items go back as they were received, followed by the result
  // of the call.
  const input = [
    { role: 'user', content: 'hi' },
    ...items,
    { type: 'function_call_output', call_id: 'a', output: 'ok' },
  ]
  // Sends that history to the given address and returns message 1, the assistant's, which follows
  // the user's at 0.
  const sentTo = async (upstreamBase: string) => {
    const requests: JsonObject[] = []
    await eventsOf(await answer([], { input }, { upstreamBase, fetch: framesFetch([stop], requests) }))
    return objectsOf(requests[0]?.messages)[1]
  }
  const plain = { id: 'a', type: 'function', function: { name: 'exec', arguments: '{}' } }
  // The same host that answered before gets the details and the extra content back, each in its
  // former place.
  expect(await sentTo('http://up/v1')).toEqual({
    role: 'assistant',
    content: null,
    reasoning_details: [detail('hm', { signature: 's' }), { type: 'reasoning.encrypted', id: 'a', data: 'x' }],
    tool_calls: [{ ...plain, extra_content }],
  })
  // Another host gets the bare call only, since the signature and the encrypted data belong to the
  // first one.
  expect(await sentTo('http://other/v1')).toEqual({ role: 'assistant', content: null, tool_calls: [plain] })
})

test('a call whose id an earlier one has gets one of its own', async () => {
  // The history already holds "call_0", as happens with an upstream that numbers its calls afresh
  // in each answer.
  const input = [{ type: 'function_call', call_id: 'call_0', name: 'exec', arguments: '{}' }]
  // Both pieces repeat the taken id. They must still join into one call with the arguments
  // {"a":1}, not be renamed separately.
  const frames = [call(0, 'call_0', 'exec', '{"a":'), call(0, 'call_0', undefined, '1}'), calls]
  const { items } = assemble(await eventsOf(await answer(frames, { input })))
  // The new id keeps the old one as its start and adds a suffix, so the result of this call cannot
  // be mistaken for that of the earlier one.
  expect(items.map(inShort)).toEqual([['function_call', expect.stringMatching(/^call_0_\w+$/), 'exec', '{"a":1}']])
})

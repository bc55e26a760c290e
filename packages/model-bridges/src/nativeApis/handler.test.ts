/*
 * Sends Responses and Messages requests through the native handlers and checks both directions:
 * what reaches the upstream and what the agent gets back. upstreamOf plays the upstream, replaying
 * prepared frames and noting each request in sent, while ask plays the agent with a credential of
 * its own. Several tests share the frames in turn, a complete answer with thinking, text and a
 * signed call, or cut them short to see how a broken answer ends.
 */
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { assemble, inShort } from '../responsesToChat/answers.testing'
import { ask as send, silentLogger } from '../shared/bridge.testing'
import type { FetchFunction, JsonObject, LocalHandler } from '../types'
import { createAnthropicNativeHandler, createResponsesNativeHandler } from './handler'
import { packNativeHistory } from './history'
import { invocationModelRecord } from './modelRecord'

/**
 * There are just two efforts, so the "medium" of the request has to be fitted: the tests expect
 * "low" for Google and "high" for Mistral.
 */
const gemini: CatalogModel = { id: 'gemini-3-pro', name: 'G', efforts: ['low', 'high'], supportsImageInput: true }
const upstream = 'https://gemini.example/v1beta'
const record = (model: CatalogModel, api: string) => {
  const made = invocationModelRecord(model, upstream, api)
  // No record is a possible result, as the last test shows; here it would only mean a mistake in
  // the setup.
  if (!made) throw new Error('no record')
  return made
}

/**
 * Each frame repeats the same usage: 10 prompt tokens, 4 of them from the cache, and 3 for the
 * answer. Responses reports this as 10 with 4 cached, Messages as 6 and 4.
 */
const piece = (parts: JsonObject[], finishReason?: string) => ({
  candidates: [{ content: { role: 'model', parts }, ...(finishReason ? { finishReason } : {}) }],
  usageMetadata: { promptTokenCount: 10, cachedContentTokenCount: 4, candidatesTokenCount: 3, totalTokenCount: 13 },
})
const thought = { text: 'hm', thought: true }
/**
 * This part serves as a frame and as the expected content of the next request, so a signature that
 * got lost on the way would show.
 */
const run = { functionCall: { id: 'x', name: 'run', args: { a: 1 } }, thoughtSignature: 'c2lnbmVk' }
/**
 * The text comes in two pieces that have to be joined again. The finish reason stands alone in the
 * last frame, so dropping that frame leaves an answer that has its call but no end.
 */
const turn = [piece([thought]), piece([{ text: 'I ' }]), piece([{ text: 'run' }]), piece([run]), piece([], 'STOP')]

/**
 * Only the fields that the tests look at: contents and the configuration for Google, messages for
 * Mistral.
 */
interface Sent {
  readonly address: string
  readonly headers: Readonly<Record<string, string>>
  readonly body: {
    contents: JsonObject[]
    tools?: JsonObject[]
    toolConfig?: JsonObject
    generationConfig?: JsonObject
    messages?: JsonObject[]
  }
}

/**
 * Below status 400 each frame becomes one event of a stream. From 400 on only the first frame
 * counts, and it is sent as plain JSON.
 */
function upstreamOf(frames: readonly unknown[], sent: Sent[] = [], status = 200): FetchFunction {
  return async (address, { headers, body }) => {
    sent.push({ address, headers, body: JSON.parse(String(body)) })
    const text =
      status < 400 ? frames.map((frame) => `data: ${JSON.stringify(frame)}\n\n`).join('') : JSON.stringify(frames[0])
    // Fetching a data address gives a real stream as the body without any server.
    const type = status < 400 ? 'text/event-stream' : 'application/json'
    // The host's own road may use the global function, too.
    const { body: answer } = await fetch(`data:${type},${encodeURIComponent(text)}`)
    // Each answer names a waiting time, but only the test of a refusal looks at it.
    return { status, headers: new Headers({ 'content-type': type, 'retry-after': '3' }), body: answer }
  }
}

/**
 * The agent's own credential must stop at the handler; the first test searches the sent requests
 * for it.
 */
const ask = (handler: LocalHandler, body: JsonObject) => send(handler, '/', body, { authorization: 'agents-own' })

const responses = (fetch: FetchFunction, api = 'google-generative-ai') =>
  createResponsesNativeHandler({
    model: () => record(gemini, api),
    headers: { 'X-Goog-Api-Key': 'route-key' },
    fetch,
    logger: silentLogger,
  })

const user = { type: 'message', role: 'user', content: [{ type: 'input_text', text: 'go' }] }
/**
 * The first test expects this schema to arrive upstream unchanged, with the number and the text
 * side by side in enum.
 */
const parameters = { type: 'object', properties: { a: { enum: [1, 'one'] } }, additionalProperties: false }
const request = (...input: unknown[]) => ({
  model: 'gemini-3-pro',
  stream: true,
  // The adapter would refuse such a choice of values.
  tools: [{ type: 'function', name: 'run', parameters }],
  reasoning: { effort: 'medium' },
  input: [user, ...input],
})

test('the model gets its own answer back as it was, signatures included', async () => {
  // A decoy: if the adapter took its key from the environment, this text would turn up in what was
  // sent.
  process.env.GOOGLE_GENERATIVE_AI_API_KEY = 'environment-key'
  const sent: Sent[] = []
  const handler = responses(upstreamOf(turn, sent))
  const first = assemble((await ask(handler, request())).events)
  // The two pieces of text are one message here. The last item shows no thinking: it comes from
  // the packed history, which is only sent when the answer finishes, behind the call.
  expect(first.items.map(inShort)).toEqual([
    { thinks: ['hm'] },
    ['I run'],
    ['function_call', expect.any(String), 'run', '{"a":1}'],
    { thinks: [] },
  ])
  expect(first.last).toMatchObject({
    type: 'response.completed',
    response: { usage: { input_tokens: 10, output_tokens: 3, input_tokens_details: { cached_tokens: 4 } } },
  })
  expect(sent[0]?.address).toBe(`${upstream}/models/gemini-3-pro:streamGenerateContent?alt=sse`)
  expect(sent[0]?.headers['x-goog-api-key']).toBe('route-key')
  expect(JSON.stringify(sent)).not.toMatch(/environment-key|agents-own|set-by-the-route/)

  expect(sent[0]?.body).toMatchObject({
    tools: [{ functionDeclarations: [{ name: 'run', parametersJsonSchema: parameters }] }],
    // The nearest that the model has.
    generationConfig: { thinkingConfig: { includeThoughts: true, thinkingLevel: 'low' } },
  })

  const image = { type: 'input_image', image_url: 'data:image/png;base64,AA' }
  // All items go back as they came, together with a result that consists of an image only.
  await ask(handler, request(...first.items, { type: 'function_call_output', call_id: 'x', output: [image] }))
  // The thought, the joined text and the signed call are restored in one turn of the model. The
  // image can't stay inside the result: that gets some text, and the picture follows in a user
  // turn of its own.
  expect(sent[1]?.body.contents).toEqual([
    { role: 'user', parts: [{ text: 'go' }] },
    { role: 'model', parts: [thought, { text: 'I run' }, run] },
    {
      role: 'user',
      parts: [{ functionResponse: { id: 'x', name: 'run', response: { name: 'run', content: expect.any(String) } } }],
    },
    { role: 'user', parts: [{ inlineData: { mimeType: 'image/png', data: 'AA' } }] },
  ])
})

const call = (id: string) => ({ type: 'function_call', call_id: id, name: 'run', arguments: '{"a":1}' })
/**
 * Its visible side equals call('x'), so the history can be matched to that call; the signature is
 * what only the history knows.
 */
const nativeCall = {
  type: 'toolCall',
  id: 'x',
  name: 'run',
  arguments: { a: 1 },
  thoughtSignature: 'c2lnbmVk',
} as const
/**
 * The API, the host and the model id together say whom a history belongs to.
 */
const identity = JSON.stringify(['google-generative-ai', 'gemini.example', 'gemini-3-pro'])

// Only an intact history of the same identity gives its signature back. In the other rows, among
// them one with 4 MiB of arguments, the history is passed over and the call still goes out, with a
// fixed text in place of the signature.
test.each<[string, string, string]>([
  ['of this model', packNativeHistory(identity, [nativeCall]), 'c2lnbmVk'],
  ['of another model', packNativeHistory('other', [nativeCall]), 'skip_thought_signature_validator'],
  [
    'with a broken element',
    packNativeHistory(identity, [{ ...nativeCall, arguments: [] as never }]),
    'skip_thought_signature_validator',
  ],
  ['that is no JSON', 'marnu-native-history:AAAA', 'skip_thought_signature_validator'],
  [
    'that is too long',
    packNativeHistory(identity, [{ ...nativeCall, arguments: { a: 'x'.repeat(4 * 1024 * 1024) } }]),
    'skip_thought_signature_validator',
  ],
])('a history item %s', async (_name, encrypted_content, thoughtSignature) => {
  const sent: Sent[] = []
  // The reasoning item stands behind the call, where the first test gets it from the handler, too.
  const reasoning = { type: 'reasoning', summary: [], encrypted_content }
  const output = { type: 'function_call_output', call_id: 'x', output: '' }
  await ask(responses(upstreamOf(turn, sent)), request(call('x'), reasoning, output))
  // Index 0 is the user's "go", so index 1 is the turn with the call.
  expect(sent[0]?.body.contents[1]?.parts).toEqual([{ ...run, thoughtSignature }])
})

/**
 * Some text comes first, so the end strikes an answer that has already begun; more adds fields to
 * the last candidate.
 */
const ended = (reason: string, more = {}) => [
  piece([{ text: 'a' }]),
  { candidates: [{ finishReason: reason, ...more }] },
]

// The code tells the agent whether a repeat makes sense: "invalid_prompt" for what was blocked and
// would be again, "server_error" for what may go well the next time. The pattern checks that the
// upstream's own words survive.
test.each<[string, unknown[], string, RegExp]>([
  ['the filter', ended('SAFETY', { finishMessage: 'no weapons' }), 'invalid_prompt', /SAFETY.*no weapons/],
  [
    'the filter of prompts',
    [{ promptFeedback: { blockReason: 'PROHIBITED_CONTENT' } }],
    'invalid_prompt',
    /PROHIBITED/,
  ],
  ['a call that it spoilt', ended('MALFORMED_FUNCTION_CALL'), 'server_error', /MALFORMED_FUNCTION_CALL/],
  ['an error', [piece([{ text: 'a' }]), { error: { code: 503, message: 'overloaded' } }], 'server_error', /overloaded/],
])('what ends an answer is told, and whether to try again: %s', async (_name, frames, code, message) => {
  const { last } = assemble((await ask(responses(upstreamOf(frames)), request())).events)
  expect(last).toMatchObject({
    response: { status: 'failed', error: { code, message: expect.stringMatching(message) } },
  })
})

// The end must come from the upstream's own field. A finish reason that is quoted in the text
// doesn't count.
test.each<[string, unknown[]]>([
  ['ends without a finish reason', turn.slice(0, -1)],
  ['quotes one in its text', [piece([{ text: '{"finishReason":"STOP"}' }])]],
  ['ends with a broken call', [...turn.slice(0, 3), piece([], 'MALFORMED_FUNCTION_CALL')]],
])('an answer that %s is no finished one', async (_name, frames) => {
  const { items, last } = assemble((await ask(responses(upstreamOf(frames)), request())).events)
  expect(last.type).toBe('response.failed')
  // The frames of the first row hold a complete call. It must not come out as an item, or the
  // agent could run a call from a failed answer.
  expect(items.filter((item) => item.type === 'function_call')).toEqual([])
})

test('a refusal keeps status, text and waiting time', async () => {
  // With status 429 the single frame is the JSON body of the refusal, not an event.
  const res = await ask(responses(upstreamOf([{ error: { message: 'slow down', code: 429 } }], [], 429)), request())
  expect(res.status).toBe(429)
  expect(res.headers.get('retry-after')).toBe('3')
  expect(res.text).toContain('slow down')
})

test('Mistral: another adapter, the credential of the route all the same', async () => {
  // The last piece is empty and brings only the finish reason, so a single message is expected.
  const frames = [
    { id: 'a', model: 'm', choices: [{ index: 0, delta: { content: 'Hi' }, finish_reason: null }] },
    { id: 'a', model: 'm', choices: [{ index: 0, delta: { content: '' }, finish_reason: 'stop' }] },
  ]
  const sent: Sent[] = []
  const handler = createResponsesNativeHandler({
    model: () => record({ ...gemini, id: 'mistral-large-latest' }, 'mistral-conversations'),
    headers: { authorization: 'Bearer route-key' },
    fetch: upstreamOf(frames, sent),
    logger: silentLogger,
  })
  // The id comes from another API and has an underscore, which doesn't fit the nine letters or
  // digits expected below.
  const foreign = { type: 'function_call', call_id: 'toolu_01', name: 'run', arguments: '{"a":1}' }
  const result = { type: 'function_call_output', call_id: 'toolu_01', output: 'done' }
  const { items } = assemble((await ask(handler, request(foreign, result))).events)
  expect(items.map(inShort)).toEqual([['Hi']])
  // The first message is the user's "go" and is skipped.
  const [, called, answered] = sent[0]?.body.messages ?? []
  expect(called).toMatchObject({ tool_calls: [{ id: expect.stringMatching(/^[a-zA-Z0-9]{9}$/) }] })
  // The result has to take over the new id of its call, or the two would no longer belong
  // together.
  expect(called?.tool_calls).toMatchObject([{ id: answered?.tool_call_id }])
  expect(sent[0]?.body).toMatchObject({ reasoning_effort: 'high' })
  expect(sent[0]?.headers.authorization).toBe('Bearer route-key')
})

test('Messages requests reach the same model, and their thinking comes back signed', async () => {
  const sent: Sent[] = []
  const handler = createAnthropicNativeHandler({
    model: () => record(gemini, 'google-generative-ai'),
    upstreamBase: upstream,
    headers: { 'x-goog-api-key': 'route-key' },
    fetch: upstreamOf(turn, sent),
    logger: silentLogger,
  })
  const tools = [{ name: 'run', input_schema: { type: 'object' } }]
  // The request asks for no stream, so the answer can be parsed as one JSON message.
  const ask1 = { model: 'gemini-3-pro', max_tokens: 9, tools, messages: [{ role: 'user', content: 'go' }] }
  const message = JSON.parse((await ask(handler, ask1)).text)
  // Messages counts cached tokens apart: of the 10 prompt tokens 6 are left as input.
  expect(message).toMatchObject({ stop_reason: 'tool_use', usage: { input_tokens: 6, cache_read_input_tokens: 4 } })
  // The id is read from the answer instead of being written down, so the result refers to the call
  // as the handler named it.
  const use = message.content.find((block: JsonObject) => block.type === 'tool_use')
  const result = { role: 'user', content: [{ type: 'tool_result', tool_use_id: use.id, content: 'done' }] }
  // The content goes back untouched, thinking included, since that is how the signature returns.
  await ask(handler, { ...ask1, messages: [...ask1.messages, { role: 'assistant', content: message.content }, result] })
  // The same turn of the model as in the Responses test: the way back doesn't depend on the
  // protocol of the agent.
  expect(sent[1]?.body.contents[1]).toEqual({ role: 'model', parts: [thought, { text: 'I run' }, run] })
})

test('a model record: the catalog before the adapter, and no "off" where thinking is required', () => {
  const map = { off: null, high: 'max' }
  const known = {
    maxOutput: 5,
    supportsImageInput: true,
    execution: { pi: { api: 'mistral-conversations', thinkingLevelMap: map } },
  }
  const model: CatalogModel = { id: 'm', name: 'M', efforts: ['high'], contextWindow: 7, contextWindowMax: 9 }
  // The larger window wins, 9 over 7. The API isn't given in the call and is taken from the known
  // record, together with its map of thinking levels.
  expect(invocationModelRecord(model, upstream, undefined, known)).toMatchObject({
    contextWindow: 9,
    maxOutput: 5,
    supportsImageInput: true,
    reasoning: true,
    modalities: { input: ['text'], output: ['text'] },
    execution: { pi: { api: 'mistral-conversations', thinkingLevelMap: map } },
  })
  // Three APIs compete here, and the one on the catalog model wins over both the argument "x" and
  // the known record.
  expect(invocationModelRecord({ ...model, api: 'google-generative-ai' }, upstream, 'x', known)?.execution.pi.api).toBe(
    'google-generative-ai',
  )
  // With no API from any of the three sources there is no record.
  expect(invocationModelRecord(model, upstream)).toBeUndefined()
})

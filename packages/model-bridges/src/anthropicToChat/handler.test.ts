/*
 * Runs the Anthropic handler that goes through Chat Completions against a scripted model server,
 * or against ready-made frames, and checks both sides: what the agent reads and what the model was
 * sent. One server serves the whole run, so assertions about the model look at its latest request,
 * right after the send that caused it. Conversations take two steps, because the second request
 * has to carry the content and the call ids of the first answer.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type ModelServer, modelServer } from '../../../../e2e/support/modelServer'
import { framesFetch, webFetch } from '../responsesToChat/answers.testing'
import { ask, silentLogger } from '../shared/bridge.testing'
import type { JsonObject } from '../types'
import { type AnthropicChatOptions, createAnthropicChatHandler } from './handler'

let model: ModelServer

beforeAll(async () => {
  const call = (a: number) => ({ name: 'run', input: { a } })
  // The second request of a conversation still holds the user text 'tools', yet the tests expect
  // 'done' for it: that answer belongs to the tool result.
  model = await modelServer([
    { toolResult: /./, answer: { text: 'done' } },
    { user: 'tools', answer: { thinking: 'hm', text: ['I ', 'run'], toolCalls: [call(1), call(2)] } },
    { user: 'break', answer: { text: 'I run', toolCalls: [call(1)], breakAfter: 3, delayMs: 5 } },
    { user: 'refuse', answer: { status: 401, error: 'unknown key' } },
  ])
})
afterAll(() => model.close())

/**
 * Body and options are spread last, so a test can replace any default. The route's key and the
 * agent's key differ, which makes a mix-up visible. The 128,000 tokens asked for here are what the
 * limit cases below count on.
 */
const send = (messages: unknown[], body: JsonObject = {}, options: Partial<AnthropicChatOptions> = {}) => {
  const headers = { authorization: 'Bearer route-key' }
  const own = { upstreamBase: `${model.url}/v1`, headers, fetch: webFetch, logger: silentLogger, ...options }
  const tools = [{ name: 'run', input_schema: { type: 'object', properties: { a: { type: 'number' } } } }]
  const request = { model: 'm', max_tokens: 128_000, tools, messages, ...body }
  return ask(createAnthropicChatHandler(own), '/v1/messages?beta=true', request, { 'x-api-key': 'agents-own' })
}
const user = (content: unknown) => ({ role: 'user', content })

test('a turn with parallel calls, and its results', async () => {
  const first = JSON.parse((await send([user('tools')])).text)
  const calls = first.content.filter((block: JsonObject) => block.type === 'tool_use')
  expect(first).toMatchObject({
    stop_reason: 'tool_use',
    usage: { input_tokens: 12, output_tokens: 7 },
    content: [{ thinking: 'hm' }, { text: 'I run' }, { input: { a: 1 } }, { input: { a: 2 } }],
  })
  // The ids come from the first answer, and each result repeats its id as text, so swapped results
  // would show.
  const results = calls.map(({ id }: JsonObject) => ({ type: 'tool_result', tool_use_id: id, content: `of ${id}` }))
  const second = await send([user('tools'), { role: 'assistant', content: first.content }, user(results)])
  expect(JSON.parse(second.text).content).toMatchObject([{ type: 'text', text: 'done' }])
  const { body, headers } = model.requests.at(-1) ?? {}
  // One user message with two results becomes two tool messages behind the assistant's turn, in
  // the order of the calls.
  expect(body.messages.slice(-3)).toMatchObject([
    { role: 'assistant', content: 'I run', tool_calls: calls.map(({ id }: JsonObject) => ({ id })) },
    ...results.map(({ tool_use_id, content }: JsonObject) => ({ role: 'tool', tool_call_id: tool_use_id, content })),
  ])
  expect(JSON.stringify([body, headers])).not.toContain('agents-own')
})

test('parallel calls keep their order, also when the first one has no arguments', async () => {
  const call = (index: number, name: string, args: string) => ({ index, id: name, function: { name, arguments: args } })
  const chunk = (delta: JsonObject, finish_reason: string | null = null) => ({
    choices: [{ index: 0, delta, finish_reason }],
  })
  // The call at index 0 gets no argument text at all. It must still take the first place and end
  // with an empty object as input.
  const frames = [
    chunk({ tool_calls: [call(0, 'theme', '')] }),
    chunk({ tool_calls: [call(1, 'screen', '{"a":1}')] }),
    chunk({}, 'tool_calls'),
  ]
  const { content } = JSON.parse((await send([user('hi')], {}, { fetch: framesFetch(frames) })).text)
  expect(content).toMatchObject([
    { id: 'theme', input: {} },
    { id: 'screen', input: { a: 1 } },
  ])
})

// A stop reason or a message end would make the half-written call look complete, so the error has
// to be the last event.
test('a stream that breaks off in a call is an error, without stop reason or end of the call', async () => {
  const { events } = await send([user('break')], { stream: true })
  expect(events.at(-1)).toMatchObject({ type: 'error' })
  const types = events.map((event) => event.type)
  expect(types).not.toContain('message_delta')
  expect(types).not.toContain('message_stop')
})

test('a refusal in the form of the agent', async () => {
  const { status, text } = await send([user('refuse')])
  expect(status).toBe(401)
  expect(JSON.parse(text)).toMatchObject({
    type: 'error',
    error: { type: 'authentication_error', message: 'unknown key' },
  })
})

// The agent asks for 128,000. Without a known limit nothing is sent, a limit of 8000 cuts the
// number to 8000, and one of 200,000 leaves it at 128,000, since the smaller of the two wins.
test.each([
  [undefined, undefined],
  [() => undefined, undefined],
  [() => 8000, 8000],
  [() => 200_000, 128_000],
])('of the agent’s own limit the model gets what it can give: %#', async (maxOutputTokens, sent) => {
  await send([user('hi')], {}, { maxOutputTokens })
  expect(model.requests.at(-1)?.body.max_tokens).toBe(sent)
})

test('a model that wants its reasoning back gets it, and no other one', async () => {
  const capabilities = { reasoningHistoryField: 'reasoning_content' } as const
  const { content } = JSON.parse((await send([user('tools')], {}, { capabilities })).text)
  const [{ id }] = content.filter((block: JsonObject) => block.type === 'tool_use')
  // Only the first of the two calls gets a result, yet the assistant's turn is expected third from
  // the end, so two messages must follow it.
  const history = [user('tools'), { role: 'assistant', content }, user([{ type: 'tool_result', tool_use_id: id }])]
  await send(history, {}, { capabilities })
  expect(model.requests.at(-1)?.body.messages.at(-3)).toMatchObject({ reasoning_content: 'hm' })
  // The same history without the capability: the thinking may not turn up anywhere in the body,
  // not even as plain text.
  await send(history)
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('hm')
})

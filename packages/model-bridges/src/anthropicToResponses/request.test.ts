/*
 * Checks how an Anthropic request becomes a Responses request, along with the helpers for effort,
 * token estimate and session id. Most tests go through one small build helper, which joins a
 * minimal provider with the settings that a case needs and calls the real conversion without any
 * network. The tables that follow the two long tests hold one edge case per row, so a new rule
 * usually needs just another row.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../types'
import { buildResponsesRequest, sessionIdOf } from './request'
import { normalizeReasoningEffort } from './requestedEffort'
import { estimateTokens } from './tokenEstimate'
import type { ProviderConfiguration } from './types'

/**
 * The barest provider: the optional settings are absent, so the tests that pass nothing more see
 * the default behaviour.
 */
const provider: ProviderConfiguration = {
  prefix: 'p/',
  wireProtocol: 'openai-responses',
  upstreamBase: 'https://a.example',
  buildHeaders: () => ({}),
}
/**
 * The signature prefix is fixed to 'p/' here, which decides what thinking in the tests counts as
 * the provider's own.
 */
const build = (body: JsonObject, more: Partial<ProviderConfiguration> = {}) =>
  buildResponsesRequest(body, { ...provider, ...more }, { model: 'm', signaturePrefix: 'p/', sessionId: 's' })

/**
 * Both helpers give the exact shape of converted items, so the expectations below stay short.
 */
const message = (role: string, ...content: JsonObject[]) => ({ type: 'message', role, content })
const input = (text: string) => ({ type: 'input_text', text })

// Each block here stands for one rule: the billing line vanishes from the system text, 'once' is
// cleared because a user message follows it, and of the three thinking blocks only the one signed
// with 'p/' survives.
test('a conversation keeps its order, its reasoning and its tool results', () => {
  const image = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AA' } }
  const body = build({
    system: [
      { type: 'text', text: 'x-anthropic-billing-header: 1' },
      { type: 'text', text: 'rules' },
    ],
    messages: [
      { role: 'user', content: [{ type: 'text', text: 'look' }, image] },
      { role: 'system', content: 'once', clear_at: 'next_user_message' },
      { role: 'system', content: 'always' },
      {
        role: 'assistant',
        content: [
          { type: 'thinking', thinking: 'hm', signature: 'p/responses-reasoning:enc' },
          { type: 'thinking', thinking: 'foreign', signature: 'q/responses-reasoning:enc' },
          { type: 'redacted_thinking', data: 'x' },
          { type: 'text', text: 'ok' },
          { type: 'tool_use', id: '1', name: 'a', input: { b: 1 } },
          { type: 'tool_use', id: '2', name: 'a', input: {} },
        ],
      },
      {
        role: 'user',
        content: [
          { type: 'tool_result', tool_use_id: '1', content: [{ type: 'text', text: 'one' }, image] },
          { type: 'tool_result', tool_use_id: '2' },
          { type: 'text', text: 'go on' },
        ],
      },
    ],
  })
  expect(body).toMatchObject({ instructions: 'rules', store: false, prompt_cache_key: 's' })
  // Strict about order and number: the text 'go on' must come as a message of its own after both
  // outputs, and the result without content must still give an output, since its call would
  // otherwise stay unanswered.
  expect(body.input).toEqual([
    message('user', input('look'), { type: 'input_image', detail: 'auto', image_url: 'data:image/png;base64,AA' }),
    message('developer', input('always')),
    { type: 'reasoning', summary: [{ type: 'summary_text', text: 'hm' }], encrypted_content: 'enc' },
    // The published schema takes parts only with the id and the status that they had.
    { type: 'message', role: 'assistant', content: 'ok' },
    { type: 'function_call', call_id: '1', name: 'a', arguments: '{"b":1}' },
    { type: 'function_call', call_id: '2', name: 'a', arguments: '{}' },
    {
      type: 'function_call_output',
      call_id: '1',
      output: [input('one'), { type: 'input_image', detail: 'auto', image_url: 'data:image/png;base64,AA' }],
    },
    { type: 'function_call_output', call_id: '2', output: '' },
    message('user', input('go on')),
  ])
})

/**
 * A schema that meets the strict rules: no additional properties, and its one property is
 * required. It serves both the tools test and the JSON answer.
 */
const closed = { type: 'object', properties: { a: { type: 'string' } }, required: ['a'], additionalProperties: false }

// Covers the ways a tool gets in or out: 'found' by a reference inside a tool result, 'added' and
// 'removed' by a system message, while 'hidden' stays deferred because nothing brings it in.
test('tools: deferred ones wait until they are brought in, and strict is only what can be', () => {
  // An empty schema leaves nothing for the strict check to object to, which is why 'found' and
  // 'added' are expected to be strict.
  const later = { input_schema: {}, defer_loading: true }
  const body = build(
    {
      tools: [
        { name: 'open', input_schema: { type: 'object', properties: {} } },
        { name: 'closed', input_schema: closed },
        { name: 'found', ...later },
        { name: 'added', ...later },
        { name: 'removed', input_schema: {} },
        { name: 'hidden', ...later },
        { type: 'web_search_20250305', name: 'web_search' },
      ],
      tool_choice: { type: 'tool', name: 'closed', disable_parallel_tool_use: true },
      messages: [
        { role: 'user', content: [{ type: 'tool_result', content: [{ type: 'tool_reference', tool_name: 'found' }] }] },
        {
          role: 'system',
          content: [
            { type: 'tool_addition', tool: { type: 'tool_reference', name: 'added' } },
            { type: 'tool_removal', tool: { type: 'tool_reference', name: 'removed' } },
          ],
        },
      ],
    },
    { strictFunctionTools: true, serverSideTools: [{ type: 'web_search' }, { type: 'x_search' }] },
  )
  // 'open' is not strict because its object schema doesn't forbid additional properties. The web
  // search appears once although both the request and the provider bring it, and 'x_search' is
  // appended after the request's own tools.
  expect((body.tools as JsonObject[]).map((tool) => [tool.name ?? tool.type, tool.strict])).toEqual([
    ['open', false],
    ['closed', true],
    ['found', true],
    ['added', true],
    ['web_search', undefined],
    ['x_search', undefined],
  ])
  // The flag is turned round on the way: disabling parallel use becomes parallel_tool_calls false.
  expect(body).toMatchObject({ tool_choice: { type: 'function', name: 'closed' }, parallel_tool_calls: false })
})

// Each row gives a name, the request, the provider's extra settings and the fields expected. An
// expected undefined means that the field must not carry a value. The budget of 9000 lies between
// the bounds 8000 and 24000, hence 'medium'.
test.each<[string, JsonObject, Partial<ProviderConfiguration>, JsonObject]>([
  ['fast mode', { speed: 'fast' }, { fastServiceTier: 'priority' }, { service_tier: 'priority' }],
  ['a limit that is not taken', { max_tokens: 5 }, {}, { max_output_tokens: undefined }],
  ['a limit that is taken', { max_tokens: 5 }, { maxOutputTokensSupported: true }, { max_output_tokens: 5 }],
  ['no reasoning', { output_config: { effort: 'low' } }, { supportsReasoning: () => false }, { reasoning: undefined }],
  [
    'a budget',
    { thinking: { type: 'enabled', budget_tokens: 9000 } },
    {},
    { reasoning: { effort: 'medium', summary: 'auto' } },
  ],
  [
    'an effort that changed on the way',
    { output_config: { effort: 'low' }, messages: [{ role: 'system', output_config: { effort: 'high' } }] },
    {},
    { reasoning: { effort: 'high', summary: 'auto' } },
  ],
  [
    'no instructions upstream',
    { system: 'rules' },
    { systemInInput: true },
    { instructions: undefined, input: [message('system', input('rules'))] },
  ],
  [
    'an answer in JSON',
    { output_config: { format: { type: 'json_schema', schema: closed } } },
    {},
    { text: { format: { type: 'json_schema', name: 'answer', schema: closed, strict: true } } },
  ],
])('%s', (_, body, more, expected) => {
  const request = build(body, more)
  // Only the keys that a row names are compared, so other fields can change without touching this
  // table.
  expect(Object.fromEntries(Object.keys(expected).map((key) => [key, request[key]]))).toEqual(expected)
})

// Rows show trimming and lower case, then the fallback of the top levels: 'Ultra' where just 'max'
// is known becomes 'max', and 'max' where neither is known becomes 'xhigh'.
test.each<[unknown, string[], string | undefined]>([
  [' Minimal ', [], 'low'],
  ['xhigh', [], 'xhigh'],
  ['ultra', ['max', 'ultra'], 'ultra'],
  ['Ultra', ['max'], 'max'],
  ['max', ['high'], 'xhigh'],
  ['none', [], undefined],
  [undefined, [], undefined],
])('effort %j where %j are known', (effort, supported, expected) => {
  expect(normalizeReasoningEffort(effort, supported)).toBe(expected)
})

// Worked out at four characters per token: 4 + 2 + 2 + 2 for the '{}' of the schema makes 10,
// rounded up to 3 tokens; five characters make 2. A missing body still counts as 1, and an image
// counts 1500 however long its data is.
test.each<[unknown, number]>([
  [undefined, 1],
  [{ system: 'abcd', tools: [{ name: 'ab', description: 'cd', input_schema: {} }] }, 3],
  [{ messages: [{ content: 'abcde' }] }, 2],
  [{ messages: [{ content: [{ type: 'image', source: { data: 'x'.repeat(1e6) } }] }] }, 1500],
])('a token estimate without asking the upstream', (body, expected) => {
  expect(estimateTokens(body)).toBe(expected)
})

// Output without images or files is one string: parts are joined by line breaks, and whatever has
// no counterpart is written as JSON.
test.each([
  [undefined, ''],
  ['a', 'a'],
  [[{ type: 'text', text: 'a' }, { type: 'x' }, 5], 'a\n{"type":"x"}\n5'],
  [{ a: 1 }, '{"a":1}'],
])('tool result %j', (content, expected) => {
  const result = { type: 'tool_result', tool_use_id: 't', content }
  expect(build({ messages: [{ role: 'user', content: [result] }] }).input).toMatchObject([{ output: expected }])
})

// The rows follow the order of lookup: the header, a user id that holds JSON, then a user id with
// the session at its end. The last row has none of them.
test.each<[JsonObject, Record<string, string>, string | undefined]>([
  [{}, { 'x-claude-code-session-id': 'a' }, 'a'],
  [{ metadata: { user_id: '{"session_id":"b"}' } }, {}, 'b'],
  [{ metadata: { user_id: 'user_1_account__session_c-d' } }, {}, 'c-d'],
  [{}, {}, undefined],
])('the session of a request', (body, headers, expected) => {
  expect(sessionIdOf(body, headers)).toBe(expected)
})

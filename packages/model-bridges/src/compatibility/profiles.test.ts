/*
 * Checks the path from an endpoint's address to the request it gets: which profile is found, how
 * an effort is mapped, and what normalizeChatRequest makes of a body. The first tests use small
 * tables of their own, so their results don't depend on real providers. The later ones look up the
 * shipped profiles through at(), and a change to those profiles can alter what they expect.
 */
import { expect, test } from 'vitest'
import { buildChatRequest } from '../responsesToChat/request'
import type { JsonObject } from '../types'
import { chatCompatibilityCapabilities, chatRouteCompatibility, normalizeChatRequest } from './chat'
import { type CompatibilityProfile, profiles, REASONING_EFFORT_OMIT_SENTINEL } from './profiles'
import { configuredReasoningEfforts, mapReasoningEffort } from './reasoningEffort'
import { resolveProviderCompatibilityProfile } from './resolveProfile'

const row = (id: string, baseUrl: string, authKind = 'key', policy: Partial<CompatibilityProfile> = {}) => ({
  id,
  baseUrl,
  authKind,
  ...policy,
})

// The pairs probe the borders of a match. The longer path wins, /v1codes is no part of /v1, and a
// host with something added behind it is another host. A star stands for the front of a host or
// for all of it.
test.each([
  ['https://a.b/v1', 'api-key', 'short'],
  ['https://a.b/v1/coding/x', 'key', 'long'],
  ['https://a.b/v1codes', 'key', undefined],
  ['https://a.b.evil/v1', 'key', undefined],
  ['https://two.b/', 'key', undefined],
  ['https://two.b/', 'oauth', 'login'],
  ['https://same.b/', 'key', 'first'],
  ['https://eu.api.wide.ai/v1', 'oauth', 'wide'],
  ['https://api.wide.ai.evil/v1', 'key', undefined],
  ['http://10.0.0.7:1234/v1', 'key', 'anywhere'],
  ['no address', 'key', undefined],
])('%s with %s has the profile %s', (upstreamBase, authMode, id) => {
  // The rows "one" and "other" share address and kind but differ in this field, so neither is
  // chosen. "first" and "second" agree in it, and the first is taken.
  const parallel = { parallelToolCalls: true }
  const table = [
    row('short', 'https://a.b/v1'),
    row('long', 'https://a.b/v1/coding'),
    row('one', 'https://two.b'),
    row('other', 'https://two.b', 'key', parallel),
    row('login', 'https://two.b', 'oauth', parallel),
    row('first', 'https://same.b', 'key', parallel),
    row('second', 'https://same.b', 'key', parallel),
    row('wide', 'https://*.api.wide.ai'),
    row('anywhere', 'http://*:1234'),
  ]
  expect(resolveProviderCompatibilityProfile({ upstreamBase, authMode }, table)?.id).toBe(id)
})

/**
 * The general list holds two traps: minimal is mapped to the omit sentinel, and unheard-of is no
 * known effort. Models that match small* have a list of their own.
 */
const efforts: CompatibilityProfile = row('e', 'https://e', 'key', {
  reasoningEffortMap: { max: 'most', minimal: REASONING_EFFORT_OMIT_SENTINEL, high: 'hard' },
  reasoningEfforts: ['minimal', 'medium', 'high', 'unheard-of'],
  modelReasoningEfforts: { 'small*': ['low'] },
  noReasoningModels: ['none'],
})

// A request is first brought to an effort on offer and then put in the profile's words: xhigh
// becomes high, which is sent as hard. low becomes medium, since minimal is left out, and medium
// has no other word.
test.each([
  [efforts, 'm', 'ultra', 'most'],
  [efforts, 'm', 'minimal', undefined],
  [efforts, 'm', 'xhigh', 'hard'],
  [efforts, 'm', 'low', 'medium'],
  [efforts, 'maker/Small-2', 'xhigh', 'low'],
  [efforts, 'none', 'high', undefined],
  [row('p', 'https://p'), 'm', 'max', 'xhigh'],
  [row('p', 'https://p'), 'm', 'minimal', 'low'],
])('with profile %# the model %s gets %s as %s', (profile, model, requested, sent) => {
  expect(mapReasoningEffort(profile, model, requested)).toBe(sent)
})

test('the efforts of a model are those it really takes', () => {
  // An empty list means that the model takes no effort, undefined that the profile says nothing
  // about it. Callers treat the two differently.
  expect(configuredReasoningEfforts(efforts, 'm')).toEqual(['medium', 'high'])
  expect(configuredReasoningEfforts(efforts, 'none')).toEqual([])
  expect(configuredReasoningEfforts(row('p', 'https://p'), 'm')).toBeUndefined()
})

/**
 * An id without a profile is used as the address itself, so the tables can mix provider names with
 * plain URLs.
 */
const at = (id: string) => ({ upstreamBase: profiles.find((one) => one.id === id)?.baseUrl ?? id, authMode: 'api-key' })

// The last column is all that may stand beside the model. An empty object therefore means that the
// effort was removed without a replacement.
test.each<[string, string, string, JsonObject]>([
  ['deepseek', 'deepseek-flash', 'xhigh', { thinking: { type: 'enabled' }, reasoning_effort: 'high' }],
  ['deepseek', 'deepseek-v4-pro', 'none', { thinking: { type: 'disabled' } }],
  ['moonshot', 'kimi-k2.5', 'low', { thinking: { type: 'enabled' } }],
  ['moonshot', 'kimi-k2.7-code', 'none', { thinking: { type: 'enabled' } }],
  ['moonshot', 'kimi-k3.1-pro', 'xhigh', { reasoning_effort: 'high' }],
  ['zai', 'glm-5.4', 'medium', { thinking: { type: 'enabled' }, reasoning_effort: 'low' }],
  ['zai', 'glm-5.1', 'none', { thinking: { type: 'disabled' } }],
  ['mistral', 'mistral-large-latest', 'low', { reasoning_effort: 'high' }],
  ['groq', 'openai/gpt-oss-120b', 'max', { reasoning_effort: 'high' }],
  ['groq', 'qwen/qwen3-32b', 'high', {}],
  ['groq', 'qwen/qwen3.8-27b', 'none', { reasoning_effort: 'none' }],
  ['groq', 'qwen/qwen3.8-27b', 'minimal', { reasoning_effort: 'low' }],
  ['openrouter', 'openai/gpt-5', 'high', { reasoning: { effort: 'high' } }],
  ['dashscope', 'qwen3-max', 'low', { enable_thinking: true, thinking_budget: 4096 }],
  ['openai', 'gpt-5', 'max', { reasoning_effort: 'xhigh' }],
  ['xai', 'grok-4', 'high', {}],
  ['http://127.0.0.1:8080/v1', 'local', 'high', { reasoning_effort: 'high' }],
])('%s says the effort of %s at %s as %j', (id, model, reasoning_effort, fields) => {
  expect(normalizeChatRequest({ model, reasoning_effort }, at(id))).toEqual({ model, ...fields })
})

test('other words of single endpoints', () => {
  const normalize = (id: string, body: JsonObject) => normalizeChatRequest({ model: 'm', ...body }, at(id))
  expect(normalize('openai', { max_tokens: 5 })).toEqual({ model: 'm', max_completion_tokens: 5 })
  const text = (limits: JsonObject) => ({ properties: { a: { type: 'string', ...limits } }, required: ['a'] })
  // Both parts describe the same property, so the bounds must meet: the larger minLength of 1 and
  // 3, the smaller maxLength of 9 and 20, and "a" required once.
  const parameters = {
    type: 'object',
    allOf: [text({ minLength: 1, maxLength: 9 }), text({ minLength: 3, maxLength: 20 })],
  }
  expect(normalize('moonshot', { tools: [{ type: 'function', function: { name: 'f', parameters } }] }).tools).toEqual([
    {
      type: 'function',
      function: { name: 'f', parameters: { type: 'object', ...text({ minLength: 3, maxLength: 9 }) } },
    },
  ])
})

test('Mistral: no options of the stream, and ids that it takes, the same for a call and its result', () => {
  const messages = (id: string) => [
    { role: 'assistant', tool_calls: [{ id, type: 'function' }] },
    { role: 'tool', tool_call_id: id, content: 'ok' },
  ]
  const body = { model: 'm', stream_options: { include_usage: true }, messages: messages('toolu_01') }
  // toolu_01 has eight characters and an underscore, so it can't pass as it is and has to be
  // replaced in both messages.
  const own = expect.stringMatching(/^[a-zA-Z0-9]{9}$/)
  const sent = normalizeChatRequest(body, at('mistral'))
  expect(sent).toEqual({ model: 'm', messages: messages(own) })
  // Ids that already fit must survive another pass, or a conversation sent again would change its
  // ids each time.
  expect(normalizeChatRequest(sent, at('mistral'))).toEqual(sent)
  expect(normalizeChatRequest(body, at('groq'))).toEqual(body)
})

test.each([
  // Nobody knows the endpoint: the catalog says whether there is an effort, and which.
  ['http://127.0.0.1:8080/v1', 'local', ['low', 'high'], 'medium', { reasoning_effort: 'low' }],
  ['http://127.0.0.1:8080/v1', 'local', [], 'medium', {}],
  ['http://127.0.0.1:8080/v1', 'local', undefined, 'medium', {}],
  ['cerebras', 'zai-glm-4.7', ['high'], 'xhigh', { reasoning_effort: 'high' }],
])('%s: the effort of %s, which offers %j, asked for %s', (id, model, efforts, effort, fields) => {
  // efforts is left out rather than set to undefined, as in a target for which the catalog can't
  // tell.
  const { capabilities, normalizeBody } = chatRouteCompatibility({ ...at(id), ...(efforts ? { efforts } : {}) })
  const options = typeof capabilities === 'function' ? capabilities(model) : capabilities
  const { body } = buildChatRequest({ model, input: 'hi', reasoning: { effort } }, options)
  // The same request without an effort, built with the same options, is the base of the
  // comparison. What differs can then come only from the effort.
  const plain = buildChatRequest({ model, input: 'hi' }, options).body
  expect(normalizeBody(body)).toEqual({ ...plain, ...fields })
})

test('capabilities follow the profile, explicit ones win', () => {
  const target = { ...at('moonshot'), protocol: 'openai-chat', model: 'kimi-k2.5' } as const
  // The explicit false must survive, while the fields that the caller doesn't mention still come
  // from the profile.
  expect(chatCompatibilityCapabilities(target, { toolCallReasoningPlaceholder: false })).toEqual({
    reasoningField: 'reasoning_effort',
    reasoningHistoryField: 'reasoning_content',
    toolCallReasoningPlaceholder: false,
    forceAutoToolChoice: true,
  })
  // For another protocol the profile isn't consulted, and the explicit capabilities, here none,
  // come back alone.
  expect(chatCompatibilityCapabilities({ ...target, protocol: 'openai-responses' })).toEqual({})
})

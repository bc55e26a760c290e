import { expect, test } from 'vitest'
import type { JsonObject } from '../types'
import { chatCompatibilityCapabilities, normalizeChatRequest } from './chat'
import {
  type CompatibilityProfile,
  profiles,
  REASONING_EFFORT_OMIT_SENTINEL,
  resolveProviderCompatibilityProfile,
} from './profiles'
import { configuredReasoningEfforts, mapReasoningEffort } from './reasoningEffort'

const row = (id: string, baseUrl: string, authKind = 'key', policy: Partial<CompatibilityProfile> = {}) => ({
  id,
  baseUrl,
  authKind,
  ...policy,
})

test.each([
  ['https://a.b/v1', 'api-key', 'short'],
  ['https://a.b/v1/coding/x', 'key', 'long'],
  ['https://a.b/v1codes', 'key', undefined],
  ['https://a.b.evil/v1', 'key', undefined],
  ['https://two.b/', 'key', undefined],
  ['https://two.b/', 'oauth', 'login'],
  ['https://same.b/', 'key', 'first'],
  ['https://eu.api.x.ai/v1', 'oauth', 'xai'],
  ['no address', 'key', undefined],
])('%s with %s has the profile %s', (upstreamBase, authMode, id) => {
  const parallel = { parallelToolCalls: true }
  const table = [
    row('short', 'https://a.b/v1'),
    row('long', 'https://a.b/v1/coding'),
    row('one', 'https://two.b'),
    row('other', 'https://two.b', 'key', parallel),
    row('login', 'https://two.b', 'oauth', parallel),
    row('first', 'https://same.b', 'key', parallel),
    row('second', 'https://same.b', 'key', parallel),
    row('xai', 'https://api.x.ai/v1'),
  ]
  expect(resolveProviderCompatibilityProfile({ upstreamBase, authMode }, table)?.id).toBe(id)
})

const efforts: CompatibilityProfile = row('e', 'https://e', 'key', {
  reasoningEffortMap: { max: 'most', minimal: REASONING_EFFORT_OMIT_SENTINEL, high: 'hard' },
  reasoningEfforts: ['minimal', 'medium', 'high', 'unheard-of'],
  modelReasoningEfforts: { 'small*': ['low'] },
  noReasoningModels: ['none'],
})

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
  expect(configuredReasoningEfforts(efforts, 'm')).toEqual(['medium', 'high'])
  expect(configuredReasoningEfforts(efforts, 'none')).toEqual([])
  expect(configuredReasoningEfforts(row('p', 'https://p'), 'm')).toBeUndefined()
})

const at = (id: string) => ({ upstreamBase: profiles.find((one) => one.id === id)?.baseUrl ?? id, authMode: 'api-key' })

test.each<[string, string, string, JsonObject]>([
  ['deepseek', 'deepseek-v4-pro', 'xhigh', { thinking: { type: 'enabled' }, reasoning_effort: 'max' }],
  ['deepseek', 'deepseek-v4-pro', 'none', { thinking: { type: 'disabled' } }],
  ['moonshot', 'kimi-k2.5', 'low', { thinking: { type: 'enabled' } }],
  ['openrouter', 'openai/gpt-5', 'high', { reasoning: { effort: 'high' } }],
  ['dashscope', 'qwen3-max', 'low', { enable_thinking: true, thinking_budget: 4096 }],
  ['openai', 'gpt-5', 'max', { reasoning_effort: 'xhigh' }],
  ['xai', 'grok-4', 'high', {}],
  ['http://127.0.0.1:8080/v1', 'local', 'high', { reasoning_effort: 'high' }],
])('%s says the effort of %s at %s as %j', (id, model, reasoning_effort, fields) => {
  const target = { ...at(id), reasoningEffortAlreadyMapped: false }
  expect(normalizeChatRequest({ model, reasoning_effort }, target)).toEqual({ model, ...fields })
})

test('other words of single endpoints', () => {
  const normalize = (id: string, body: JsonObject) =>
    normalizeChatRequest({ model: 'm', ...body }, { ...at(id), reasoningEffortAlreadyMapped: false })
  expect(normalize('openai', { max_tokens: 5 })).toEqual({ model: 'm', max_completion_tokens: 5 })
  const text = (limits: JsonObject) => ({ properties: { a: { type: 'string', ...limits } }, required: ['a'] })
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

test('capabilities follow the profile, explicit ones win', () => {
  const target = { ...at('moonshot'), protocol: 'openai-chat', model: 'kimi-k2.5' } as const
  expect(chatCompatibilityCapabilities(target, { toolCallReasoningPlaceholder: false })).toEqual({
    reasoningField: 'reasoning_effort',
    reasoningHistoryField: 'reasoning_content',
    toolCallReasoningPlaceholder: false,
    forceAutoToolChoice: true,
  })
  expect(chatCompatibilityCapabilities({ ...target, protocol: 'openai-responses' })).toEqual({})
})

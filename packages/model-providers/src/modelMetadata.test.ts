/*
 * Covers how model ids are read and how facts about models are combined. Ids are split into a
 * family and a version or turned into a readable name; metadata is laid over models and merged
 * from discovery. The last test looks up models by id, address and protocol, and expects an
 * unknown one to take over facts from an older model of its line.
 */
import { expect, test } from 'vitest'
import { generation } from './generation'
import { localModelName } from './localModelName'
import { applyModelMetadata, mergeDiscoveredRuntimeModels } from './modelMetadata'
import { findProviderModel } from './providerModels'

// The bar in the family marks the place of the version, so that models of one line share a family.
// The maker before the slash is not part of it, nor is a size such as 70b part of the version.
test.each([
  ['claude-opus-4-5', 'claude-opus-|', [4, 5]],
  ['anthropic/claude-opus-4-5', 'claude-opus-|', [4, 5]],
  ['gpt-5.6-sol', 'gpt-|-sol', [5, 6]],
  ['gpt-4o', 'gpt-|o', [4]],
  ['gemini-2.5-pro', 'gemini-|-pro', [2, 5]],
  ['deepseek-v3.2', 'deepseek-v|', [3, 2]],
  ['llama-3-70b', 'llama-|-70b', [3]],
])('%s is of the line %s', (id, family, version) => {
  expect(generation(id)).toEqual({ family, version })
})

test('a size is no version', () => {
  expect(['mixtral-8x7b', 'llama-70b'].map(generation)).toEqual([undefined, undefined])
})

test.each([
  ['qwen2.5-coder:7b', 'Qwen2.5 Coder 7B'],
  ['gpt-oss:latest', 'GPT OSS'],
  ['bartowski/Llama-3.1-8B-Instruct-GGUF', 'Llama 3.1 8B Instruct'],
  ['gemma3:27b-it-q4_K_M', 'Gemma3 27B It Q4_K_M'],
])('the local model %s is called %s', (id, name) => {
  expect(localModelName(id)).toBe(name)
})

test('windows and efforts stay consistent whatever is laid over a model', () => {
  const model = { id: 'm', name: 'M', efforts: [] }
  // Two contradictions on purpose: the maximum lies below the window, and the default is not among
  // the efforts.
  const known = {
    contextWindow: 128_000,
    contextWindowMax: 64_000,
    efforts: ['low', 'high'],
    defaultEffort: 'max',
  } as const
  const applied = applyModelMetadata(model, known)
  expect(applied).toMatchObject({ contextWindow: 128_000, contextWindowVerified: true, defaultEffort: null })
  expect(applied).not.toHaveProperty('contextWindowMax')
  expect(applyModelMetadata(model, { contextWindow: 1, contextWindowInherited: true }).contextWindowVerified).toBe(
    false,
  )
})

test('discovery keeps the name that the user gave and puts new models first', () => {
  // The second b is a duplicate and c has no name, so neither may show up in the result. The model
  // a is known already and must gain the metadata without losing its name.
  const found = [
    { id: 'b', name: 'B' },
    { id: 'a', name: 'A', contextWindow: 10 },
    { id: 'b', name: 'again' },
    { id: 'c' },
  ]
  expect(mergeDiscoveredRuntimeModels([{ id: 'a', name: 'Mine' }], found, true)).toEqual([
    { id: 'b', name: 'B', discoveredMetadata: { name: 'B' }, defaultEnabled: false },
    { id: 'a', name: 'Mine', discoveredMetadata: { name: 'A', contextWindow: 10 }, nameExplicit: true },
  ])
})

test('a new model is driven like its predecessor, without its price', () => {
  const record = findProviderModel('claude-opus-99', 'https://api.anthropic.com/', 'anthropic-messages')
  expect(record).toMatchObject({ id: 'claude-opus-99', inheritedFrom: 'claude-opus-4-7' })
  // toMatchObject ignores further fields, so the missing price needs a check of its own.
  expect(record).not.toHaveProperty('cost')
  // The predecessor saw no images, which says nothing of this one.
  const newer = findProviderModel('glm-99-air', 'https://api.z.ai/api/paas/v4', 'openai-chat')
  expect(newer).toMatchObject({ inheritedFrom: 'glm-4.5-air' })
  // A missing record would pass here too; the expectation above rules that out.
  expect(newer?.supportsImageInput).toBeUndefined()
})

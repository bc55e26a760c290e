/*
 * These tests run the picker lists, the agent choice and the first suggestions on small hand-made
 * providers. The list tests share two providers that overlap in one model, so that the order, the
 * duplicates and the kept choice show up in short "provider/model" strings. The other cases build
 * their own models, since they turn on ids, names and list length.
 */
import type { ProviderView } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { chooseAgentForModel } from './agentChoice'
import { listSelectableModelGroups, listSelectableModels } from './selectableModels'
import { suggestedModels } from './suggestedModels'

/**
 * The id doubles as the name, so a search case has to set a name of its own to tell the two apart.
 */
const model = (id: string, more: Partial<CatalogModel> = {}): CatalogModel => ({ id, name: id, efforts: [], ...more })
const provider = (id: string, models: ProviderView['models'], more: Partial<ProviderView> = {}): ProviderView => ({
  id,
  name: id,
  source: 'user',
  agents: ['claude-code', 'codex', 'pi'],
  connected: true,
  suspended: false,
  auth: { method: 'apiKey' },
  routing: {},
  models,
  ...more,
})
/**
 * Both providers offer b, and only the second has c, which has to be paid for.
 */
const first = provider('first', { codex: [model('a'), model('b')] })
const second = provider('second', { codex: [model('b'), model('c', { availability: 'requires_payment' })] })
const sources = (models: readonly { id: string; sourceProviderId: string }[]) =>
  models.map(({ id, sourceProviderId }) => `${sourceProviderId}/${id}`)

// Without a kept choice, b comes from the first provider and c is left out as unpaid. Keeping
// second/b swaps the provider but not the position.
test('the flat list names each model once; the kept choice takes the place of an earlier one', () => {
  const options = { providers: [first, second], agent: 'codex' } as const
  expect(sources(listSelectableModels(options))).toEqual(['first/a', 'first/b'])
  const keepSelected = { providerId: 'second', modelId: 'b' }
  expect(sources(listSelectableModels({ ...options, keepSelected }))).toEqual(['first/a', 'second/b'])
  // With the first provider hidden, b falls to the second, and the payment flag lets c in.
  const isVisible = (id: string) => id !== 'first'
  expect(sources(listSelectableModels({ ...options, isVisible, includePaymentRequired: true }))).toEqual([
    'second/b',
    'second/c',
  ])
})

test('a search looks in names and ids, and leaves out providers without a match', () => {
  const named = provider('named', { codex: [model('x-1', { name: 'Claude Opus' }), model('opus-mini'), model('y')] })
  // The blanks and capitals in the query are dropped: one model matches by name, one by id, and y
  // by neither.
  const groups = listSelectableModelGroups({ providers: [first, named], agent: 'codex', query: ' OPUS ' })
  expect(groups.map(({ provider, models }) => [provider.id, models.length])).toEqual([['named', 2]])
})

test.each([
  ['claude-opus-5', undefined, 'claude-code'],
  ['gpt-5.6', undefined, 'codex'],
  ['deepseek-v4', undefined, 'claude-code'],
  ['gpt-5.6', 'anthropic-messages', 'claude-code'],
])('the model %s with the API %s is best run by %s', (id, api, agent) => {
  const models = [model(id, api ? { api } : {})]
  const source = provider('p', { 'claude-code': models, codex: models, pi: models })
  expect(chooseAgentForModel(source, id, ['claude-code', 'codex', 'pi'])).toBe(agent)
})

test('a short list is suggested whole but for what can not chat, a long one by its latest well-known models', () => {
  const named = (ids: readonly string[]) => ids.map((id) => ({ id, name: id }))
  const short = suggestedModels(named(['text-embedding-3', 'own-model', 'gpt-5']))
  expect(short.map(({ id }) => id)).toEqual(['own-model', 'gpt-5'])
  const others = Array.from({ length: 50 }, (_, index) => `vendor/model-${index}`)
  const claudes = ['claude-opus-4', 'claude-opus-5-6', 'claude-sonnet-5', 'claude-haiku-4-5'].map(
    (id) => `anthropic/${id}`,
  )
  // These 54 entries exceed the short-list limit of 30, so the three newest Claude models remain
  // and claude-opus-4 drops out.
  const long = suggestedModels(named([...others, ...claudes]))
  expect(long.map(({ id }) => id)).toEqual([claudes[1], claudes[2], claudes[3]])
})

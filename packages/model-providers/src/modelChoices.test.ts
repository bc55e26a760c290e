/*
 * Checks the way from a catalog to a user's choice: what an agent is offered, which provider would
 * serve a model, and which changes to a starred combination are accepted. Small builders fill in a
 * valid model and provider, so that a case names just the fields it depends on. The functions
 * under test run directly on this plain data.
 */
import type { CatalogModel, CatalogProvider, ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { deriveAvailableModels } from './modelDescriptors'
import { parseModelFavoriteMutation } from './modelFavorites'
import { effectiveSourceIdForModel } from './modelSelection'

const model = (fields: Partial<CatalogModel>): CatalogModel => ({
  id: 'm',
  name: 'M',
  efforts: ['low', 'high'],
  ...fields,
})
/**
 * Both agents get the same list, so a difference between their results comes from the code under
 * test. Pi has no route here, which does not count as a disabled one.
 */
const provider = (id: string, models: CatalogModel[], fields: Partial<CatalogProvider> = {}): CatalogProvider => ({
  id,
  name: id,
  source: 'builtin',
  agents: ['codex', 'pi'],
  auth: { method: 'apiKey' },
  routing: { codex: { upstream: 'https://a.test', authStrategy: 'none' } },
  models: { codex: models, pi: models },
  ...fields,
})

test('a model of several providers is offered once, to pi with the efforts that all of them take', () => {
  const catalog: ModelCatalog = {
    providers: [
      provider('first', [model({ name: 'First', defaultEffort: 'low' }), model({ id: 'old', status: 'retired' })]),
      provider('mine', [model({ name: 'Mine', efforts: ['high'], defaultEffort: 'high' })], { source: 'user' }),
    ],
    presets: [],
  }
  const offered = (agent: 'codex' | 'pi') =>
    deriveAvailableModels(catalog, agent).map(({ displayName, efforts, defaultEffort }) => [
      displayName,
      efforts,
      defaultEffort,
    ])
  expect(offered('codex')).toEqual([['First', ['low', 'high'], 'low']])
  // The second provider is the user's, so for pi its efforts cut [low, high] down to [high]. The
  // first default, low, is no longer among them, and the second one, high, takes its place.
  expect(offered('pi')).toEqual([['First', ['high'], 'high']])
})

test("a model comes from the chosen provider, else from the agent's own login", () => {
  const view = (id: string, fields = {}) => ({
    ...provider(id, [model({})]),
    connected: true,
    suspended: false,
    ...fields,
  })
  const views = [view('other'), view('openai'), view('off', { suspended: true })]
  // The suspended provider is passed over even when preferred. Codex then falls back to openai,
  // although other stands before it in the list.
  const source = (preferred: string | null) => effectiveSourceIdForModel(views, preferred, 'm', 'codex')
  expect([source('other'), source('off'), source(null)]).toEqual(['other', 'openai', 'openai'])
})

const favorite = { uid: 'u', providerId: 'p', modelId: 'm', agent: 'cc' }
test.each([
  [
    'a change of effort',
    { kind: 'update', expected: favorite, item: { ...favorite, effort: 'max', fast: true } },
    undefined,
  ],
  [
    'another model',
    { kind: 'update', expected: favorite, item: { ...favorite, modelId: 'x' } },
    'Favorite identity cannot change',
  ],
  ['any provider', { kind: 'add', item: { ...favorite, providerId: '*' } }, 'Invalid model favorite'],
  ['an unknown agent', { kind: 'remove', expected: { ...favorite, agent: 'claude' } }, 'Invalid model favorite'],
  ['nothing', undefined, 'Invalid favorite operation'],
])('a favourite with %s', (_, mutation, fault) => {
  // The call is wrapped because toThrow has to make it itself to catch the error.
  const parse = () => parseModelFavoriteMutation(mutation)
  if (fault) expect(parse).toThrow(fault)
  else expect(parse()).toEqual(mutation)
})

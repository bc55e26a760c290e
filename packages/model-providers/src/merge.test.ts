/*
 * Runs computeMerged as a whole, on a small hand-made catalog or on the one that ships, and checks
 * the resulting lists, fields and warnings. The merge helper supplies quiet defaults for all
 * layers, so a test states just the layers it is about. Expected values often depend on several
 * steps at once, such as registry order, bridging to claude-code and the user's entries.
 */
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import type { CatalogProvider, ModelCatalog } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { parseLocalOverrides } from './localOverrides'
import { type CatalogLayers, computeMerged, type DiscoveredModel, discoveryKey } from './merge'
import { resolveConfiguredContextWindow } from './modelDescriptors'
import { presetRuntimesForCatalog } from './presets'
import { shippedCatalog } from './shippedCatalog'

/**
 * The route names codex and pi only, because claude-code gets its openai models through the bridge
 * from codex. The agents list of the entry decides whether the bridge may carry the model. The
 * fields come last and so can replace any default.
 */
const entry = (id: string, fields: object) => ({
  id: `openai/${id}`,
  contextWindow: 100_000,
  efforts: ['low', 'high'],
  agents: ['codex', 'claude-code', 'pi'],
  routes: [{ providerId: 'openai', modelId: id, agents: ['codex', 'pi'] }],
  ...fields,
})
const routing = { upstream: 'https://chatgpt.com/backend-api/codex', authStrategy: 'oauth-passthrough' } as const
/**
 * No models are stated here, so whatever the tests find comes from the registry or from another
 * layer.
 */
const openai: CatalogProvider = {
  id: 'openai',
  name: 'OpenAI',
  source: 'builtin',
  agents: ['codex', 'claude-code', 'pi'],
  auth: { method: 'oauth', native: 'codex' },
  routing: { codex: routing, 'claude-code': routing, pi: routing },
  models: {},
}
/**
 * "second" stands before "first" on purpose: the order in the results has to come from sortOrder.
 */
const document: ModelCatalog = {
  providers: [openai],
  presets: [],
  modelRegistry: {
    schemaVersion: 5,
    updatedAt: '2026-01-01T00:00:00Z',
    models: [
      entry('second', { sortOrder: 2, status: 'deprecated', defaultEnabled: true }),
      entry('first', { sortOrder: 1, agents: ['codex', 'pi'] }),
      entry('gone', { status: 'retired' }),
      entry('windowless', { contextWindow: undefined }),
    ],
  },
}

/**
 * The given layers are spread last and replace the defaults whole.
 */
function merge(layers: Partial<CatalogLayers> = {}) {
  const { catalog, warnings } = computeMerged({
    document,
    discovered: new Map(),
    discoveredMedia: new Map(),
    accountProviders: [],
    userProviders: [],
    overrides: parseLocalOverrides(undefined),
    disabled: { disabledProviders: {}, disabledModels: {} },
    today: '2026-05-05',
    ...layers,
  })
  const models = (providerId = 'openai') => catalog.providers.find(({ id }) => id === providerId)?.models ?? {}
  return {
    catalog,
    warnings,
    models,
    ids: (agent: 'codex' | 'claude-code' | 'pi') => models()[agent]?.map(({ id }) => id),
  }
}

// Also requires that each shipped provider has at least one model for each of its agents.
test('the documents that ship fit together without a warning', () => {
  const { catalog, warnings } = merge({ document: shippedCatalog() })
  expect(warnings).toEqual([])
  expect(
    catalog.providers.map(({ id, agents, models }) => [id, agents.every((agent) => models[agent]?.length)]),
  ).toEqual([
    ['anthropic', true],
    ['openai', true],
    ['xai', true],
    ['google', true],
  ])
})

test('the registry decides who gets which model', () => {
  const { ids, models, warnings } = merge()
  // "gone" is retired and therefore left out for codex, and "windowless" can't become a model
  // without a context window.
  expect(ids('codex')).toEqual(['first', 'second'])
  // "first" is missing because its registry entry doesn't list claude-code.
  expect(ids('claude-code')).toEqual(['chatgpt/second'])
  // pi keeps the retired model, which comes last because it has no sortOrder.
  expect(ids('pi')).toEqual(['first', 'second', 'gone'])
  expect(models().codex?.[1]).toMatchObject({ status: 'deprecated', defaultEnabled: false })
  // One warning for each agent on the route; the bridged list is built from codex's and repeats
  // none.
  expect(warnings.map(({ modelId, agent }) => [modelId, agent])).toEqual([
    ['windowless', 'codex'],
    ['windowless', 'pi'],
  ])
})

test('a login that names its models replaces the list, in its own order', () => {
  // "new" is unknown to the registry, while "first" is known and reports no efforts, which shows
  // both ways of combining.
  const account: DiscoveredModel[] = [
    { id: 'new', name: 'New', efforts: ['low', 'ultra'], defaultEffort: 'ultra' },
    { id: 'first', name: 'First', contextWindow: 150_000 },
  ]
  const { ids, models } = merge({ discovered: new Map([[discoveryKey('openai', 'codex'), account]]) })
  // "second" disappears since the login's list is complete for openai, and "first" still may not
  // cross the bridge.
  expect([ids('codex'), ids('pi'), ids('claude-code')]).toEqual([['new', 'first'], ['new', 'first'], ['chatgpt/new']])
  // The reported window wins, and the registry's efforts fill what the login left out.
  expect(models().codex?.[1]).toMatchObject({ contextWindow: 150_000, efforts: ['low', 'high'] })
  // pi has no "ultra", so that effort is dropped and the default that named it becomes null.
  expect(models().pi?.[0]).toMatchObject({ efforts: ['low'], defaultEffort: null })
})

test('local entries add and change models, and a wrong one changes nothing', () => {
  const full = { name: 'Own', contextWindow: 5, efforts: [] }
  // "odd" has an unknown member and is refused while parsing, so it never reaches the merge and
  // causes no warning.
  const { ids, models, warnings } = merge({
    overrides: parseLocalOverrides({
      additions: {
        'openai:own': { agents: ['codex', 'claude-code'], base: full },
        'openai:unsure': { base: { ...full, defaultEffort: 'high' } },
        'openai:odd': { base: full, extra: 1 },
      },
      patches: {
        'openai:first': { agents: ['codex', 'claude-code'], base: { contextWindow: 50_000 } },
        'openai:second': { base: { defaultEffort: 'max' } },
        'openai:gone': { agents: ['pi'], base: { status: 'alpha', contextWindow: 7 } },
      },
    }),
  })
  expect(models().codex?.map(({ id, contextWindow }) => [id, contextWindow])).toEqual([
    ['first', 50_000],
    ['second', 100_000],
    ['own', 5],
  ])
  // The patch names codex and claude-code for "first", which lifts the registry's exclusion from
  // the bridge.
  expect(ids('claude-code')).toEqual(['chatgpt/first', 'chatgpt/second', 'chatgpt/own'])
  // The status "alpha" is ignored for a retired model, but the rest of the patch applies, and the
  // former window is kept as the maximum.
  expect(models().pi?.at(-1)).toMatchObject({
    id: 'gone',
    status: 'retired',
    contextWindow: 7,
    contextWindowMax: 100_000,
  })
  // "unsure" goes to the root agent codex alone and fails once. The patch of "second" names no
  // agents, so it fails for codex, pi and the bridged claude-code, the last under the prefixed id.
  expect(warnings.filter(({ source }) => source === 'local').map(({ modelId }) => modelId)).toEqual([
    'unsure',
    'second',
    'second',
    'chatgpt/second',
  ])
})

test("a user's provider knows what its preset knows, and stays on its own server", () => {
  // The same model id is used under both runtimes, but only claude-code names the preset.
  const model = { id: 'deepseek-v4-pro', name: 'Mine' }
  const route = { baseUrl: 'https://elsewhere.test/v1', wireProtocol: 'openai-chat' } as const
  const config: CustomProviderConfig = {
    id: 'mine',
    name: 'Mine',
    runtimes: {
      'claude-code': {
        baseUrl: 'https://api.deepseek.com/anthropic',
        catalogPresetId: 'deepseek',
        headers: { 'x-team': 'a' },
        models: [model],
      },
      codex: {
        baseUrl: 'https://own.test/v1',
        models: [
          {
            ...model,
            route,
            reasoning: true,
            reasoningEfforts: ['minimal', 'high'],
            reasoningDefaultEffort: 'minimal',
          },
        ],
      },
    },
  }
  const { catalog, models } = merge({ document: shippedCatalog(), userProviders: [config] })
  // The user's name stays, while window and cost are filled in.
  expect(models('mine')['claude-code']?.[0]).toMatchObject({
    name: 'Mine',
    contextWindow: 1_000_000,
    cost: { input: expect.any(Number) },
    contextWindowVerified: true,
  })
  // "minimal" is not kept for codex, and a default that is no longer among the efforts turns into
  // null.
  expect(models('mine').codex?.[0]).toMatchObject({ efforts: ['high'], defaultEffort: null })
  expect(models('mine').codex?.[0]).not.toHaveProperty('route')
  expect(catalog.providers.at(-1)?.routing['claude-code']).toEqual({
    upstream: 'https://api.deepseek.com/anthropic',
    authStrategy: 'api-key-header',
    headerOverride: { 'x-team': 'a' },
    headerOverrideState: 'configured',
  })
})

test('every model that a preset recommends is a known one', () => {
  const document = shippedCatalog()
  const unknown = document.presets.flatMap((preset) => {
    const runtimes = presetRuntimesForCatalog(preset)
    // Presets that recommend nothing for claude-code have nothing to check.
    if (!runtimes['claude-code']?.models) return []
    const userProviders = [{ id: 'mine', name: 'Mine', runtimes }] as unknown as CustomProviderConfig[]
    const models = merge({ document, userProviders }).models('mine')['claude-code'] ?? []
    // A verified window serves as the sign that a model is known. Pairs of preset and model id
    // make a failure name its culprit.
    return models.filter(({ contextWindowVerified }) => !contextWindowVerified).map(({ id }) => `${preset.id} ${id}`)
  })
  expect(unknown).toEqual([])
})

// Without a key, models are offered for a server on this machine, but not for one elsewhere in the
// local network, nor when the model list comes from another host.
test.each([
  ['http://127.0.0.1:8080/v1', undefined, 1],
  ['http://192.168.0.7:8080/v1', undefined, 0],
  ['http://127.0.0.1:8080/v1', 'https://elsewhere.test/models', 0],
])('a provider without a key at %s with the list %s offers %d models', (baseUrl, modelsUrl, count) => {
  const runtime = { baseUrl, ...(modelsUrl ? { modelsUrl } : {}), models: [{ id: 'm', name: 'M' }] }
  const { models } = merge({
    userProviders: [{ id: 'local', name: 'Local', auth: { method: 'none' }, runtimes: { pi: runtime } }],
  })
  expect(models('local').pi).toHaveLength(count)
})

test('the limit of the user lowers a verified window and is all there is for an unverified one', () => {
  const runtime = { baseUrl: 'http://localhost/v1', models: [{ id: 'm', name: 'M' }] }
  const { catalog } = merge({ userProviders: [{ id: 'own', name: 'Own', runtimes: { pi: runtime } }] })
  const window = (provider: string, model: string, limit?: number) =>
    resolveConfiguredContextWindow(catalog, 'pi', provider, model, limit)
  // A limit of 5000 lowers the window of 100,000; a limit of 900,000 can't raise it.
  expect([window('openai', 'first'), window('openai', 'first', 5000), window('openai', 'first', 900_000)]).toEqual([
    100_000, 5000, 100_000,
  ])
  // With no verified window the answer is null until the user sets a limit.
  expect([window('own', 'm'), window('own', 'm', 5000)]).toEqual([null, 5000])
})

/*
 * Runs `selectSubagentModels` once over a mixed list of providers and checks order, exclusions and
 * the upper limit together.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { expect, test } from 'vitest'
import { selectSubagentModels } from './subagentModels'

const model = (id: string, more: Partial<CatalogModel> = {}): CatalogModel => ({ id, name: id, efforts: [], ...more })

const provider = (id: string, models: readonly CatalogModel[], more: Partial<ProviderView> = {}): ProviderView => ({
  id,
  name: id,
  source: 'user',
  agents: ['codex'],
  connected: true,
  suspended: false,
  auth: { method: 'apiKey' },
  models: { codex: models },
  routing: { codex: { authStrategy: 'api-key-header' } },
  ...more,
})

test('subagents get what the user works with: some of each provider, the session’s own first', () => {
  const many = Array.from({ length: 20 }, (_, at) => model(`many-${at}`))
  // `openai` drops out for its passthrough login and `without-key` for not being connected.
  // `market` offers `shared` too, but the session's provider is looked at first and keeps it.
  const providers = [
    provider('openai', [model('gpt')], { routing: { codex: { authStrategy: 'oauth-passthrough' } } }),
    provider('market', [...many, model('shared')]),
    provider('own', [model('shared'), model('hidden'), model('gone', { status: 'retired' }), model('second')]),
    provider('without-key', [model('unreachable')], { connected: false }),
  ]
  const chosen = selectSubagentModels(providers, { 'codex:own:hidden': false }, 'own')
  // Ranks count only what is left after filtering: without `hidden` and `gone`, `second` has rank
  // 1, level with `many-1`, and the session's provider wins the tie.
  expect(chosen.slice(0, 5).map((one) => `${one.providerId} ${one.model.id}`)).toEqual([
    'own shared',
    'market many-0',
    'own second',
    'market many-1',
    'market many-2',
  ])
  // Two models of `own` and twenty of `market` make 22, cut to 12.
  expect(chosen).toHaveLength(12)
})

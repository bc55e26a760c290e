import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderView } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'

vi.hoisted(() => {
  const target = { addEventListener: () => {} }
  Object.assign(globalThis, { window: { ...target, hostBridge: {} }, localStorage: { getItem: () => null } })
})
const { choiceOf, findRow, listModelRows, resolveDraftModelCandidate, shortenGroups } = await import('./modelRows')
const { normalizeNewMakerDraft, withVendorSelection } = await import('../../stores/newSessionDraft')

const agents: AgentKind[] = ['claude-code', 'codex', 'pi']

function provider(id: string, models: Partial<Record<AgentKind, readonly string[]>>, marked = ''): ProviderView {
  const entries = Object.entries(models).map(([agent, ids]) => [
    agent,
    ids.map((model) => ({ id: model, name: model, efforts: [], newSessionDefault: model === marked ? [agent] : [] })),
  ])
  return {
    id,
    name: id,
    source: 'builtin',
    agents: Object.keys(models) as AgentKind[],
    connected: true,
    suspended: false,
    auth: { method: 'apiKey' },
    models: Object.fromEntries(entries),
    routing: {},
  }
}

const list = (...providers: ProviderView[]) => listModelRows({ providers, agents, isShown: () => true })
const fresh = normalizeNewMakerDraft(undefined)

test('a model that several agents can run is one row, with the agent that was made for it', () => {
  const gateway = provider('gateway', { 'claude-code': ['gpt-9', 'claude-9'], codex: ['gpt-9', 'claude-9'] })
  const rows = list(gateway).flatMap((group) => group.rows)
  expect(rows.map(({ modelId, recommended, entries }) => [modelId, recommended, entries.size])).toEqual([
    ['gpt-9', 'codex', 2],
    ['claude-9', 'claude-code', 2],
  ])
})

test('a model that a login names differently for one agent is still one row', () => {
  const login = {
    ...provider('openai', { 'claude-code': ['chatgpt/gpt-9'], codex: ['gpt-9'] }),
    routing: { 'claude-code': { modelIdRewrite: { stripPrefix: 'chatgpt/' } } },
  }
  const groups = list(login)
  const [row, ...others] = groups.flatMap((group) => group.rows)
  if (!row) throw new Error('there is no row')
  expect([row.modelId, others]).toEqual(['gpt-9', []])
  const choice = choiceOf(row, 'claude-code')
  expect(choice).toEqual({ agent: 'claude-code', providerId: 'openai', modelId: 'chatgpt/gpt-9' })
  expect(findRow(groups, choice)).toBe(row)
})

test('a new session begins with the last pick while somebody offers it, else with what the catalog proposes', () => {
  const openai = provider('openai', { codex: ['gpt-9', 'gpt-8'] }, 'gpt-8')
  const gateway = provider('gateway', { codex: ['own-model', 'gpt-9'] })
  const picked = withVendorSelection(fresh, 'codex', { model: 'gpt-9', providerId: 'gateway' })
  const begin = (providers: ProviderView[], draft = picked) => resolveDraftModelCandidate(list(...providers), draft)

  expect(begin([openai, gateway])).toEqual({ agent: 'codex', providerId: 'gateway', modelId: 'gpt-9' })
  expect(begin([openai])).toEqual({ agent: 'codex', providerId: 'openai', modelId: 'gpt-9' })
  expect(begin([openai, gateway], fresh)).toEqual({ agent: 'codex', providerId: 'openai', modelId: 'gpt-8' })
  expect(begin([])).toBeUndefined()
})

test('a long list begins short, with the chosen model in it', () => {
  const names = Array.from({ length: 200 }, (_, index) => `model-${index}`)
  const groups = list(provider('gateway', { codex: names }))
  const chosen = { agent: 'codex', providerId: 'gateway', modelId: 'model-150' } as const
  const [section] = shortenGroups(groups, chosen, () => false)
  expect(section?.items).toHaveLength(10)
  expect(section?.items.at(-2)).toMatchObject({ row: { modelId: 'model-150' } })
  expect(section?.items.at(-1)).toMatchObject({ kind: 'more', hidden: 191 })
  expect(shortenGroups(groups, chosen, () => true)[0]?.items).toHaveLength(200)
})

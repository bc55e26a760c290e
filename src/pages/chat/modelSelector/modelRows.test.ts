import type { ProviderView } from '@marnu/maker-shared/channels'
import { expect, test, vi } from 'vitest'
import { agents, provider } from './provider.testing'

// Vitest runs this before the static imports, so modules that touch window or localStorage while
// loading find something there.
vi.hoisted(() => {
  const target = { addEventListener: () => {} }
  Object.assign(globalThis, { window: { ...target, hostBridge: {} }, localStorage: { getItem: () => null } })
})
const { choiceOf, findRow, listModelRows, shortenGroups } = await import('./modelRows')
const { pickerFor } = await import('./rowSettings')

/**
 * Every model counts as shown, so that visibility can't influence the outcome.
 */
const list = (...providers: ProviderView[]) => listModelRows({ providers, agents, isShown: () => true })

test.each([
  ['opus claude', ['claude-opus-9']],
  ['anthropic', ['claude-opus-9', 'claude-haiku-9']],
  ['智谱', ['glm-9']],
  ['claude glm', []],
])('the search for "%s" finds what its words say, in whatever order', (query, found) => {
  // One model has to match all words: "claude glm" finds nothing here, though either word alone
  // would fit one of these.
  const providers = [provider('gateway', { 'claude-code': ['claude-opus-9', 'claude-haiku-9', 'glm-9'] })]
  const groups = listModelRows({ providers, agents, query, isShown: () => true })
  expect(groups.flatMap(({ rows }) => rows.map(({ modelId }) => modelId))).toEqual(found)
})

test('a model that several agents can run is one row, with the agent that was made for it', () => {
  const gateway = provider('gateway', { 'claude-code': ['gpt-9', 'claude-9'], codex: ['gpt-9', 'claude-9'] })
  const rows = list(gateway).flatMap((group) => group.rows)
  // Both agents list both models, so there are two rows with two entries each. The order of rows
  // is that in which the models were first met.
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
  // Without its prefix "chatgpt/gpt-9" becomes "gpt-9", the same key as the other agent's entry,
  // so the two fall into one row.
  expect([row.modelId, others]).toEqual(['gpt-9', []])
  // The choice must carry the id that this agent has to use, with the prefix, and still lead back
  // to the very same row object.
  const choice = choiceOf(row, 'claude-code')
  expect(choice).toEqual({ agent: 'claude-code', providerId: 'openai', modelId: 'chatgpt/gpt-9' })
  expect(findRow(groups, choice)).toBe(row)
})

test('the same model here and on another computer are two choices, and each leads back to its own', () => {
  const providers = [provider('mine', { codex: ['gpt-9'] })]
  const options = { providers, agents, isShown: () => true }
  const there = listModelRows({ ...options, computer: { deviceId: 'tower', name: 'Tower' } })
  const groups = [...listModelRows(options), ...there]
  const sections = shortenGroups(groups, undefined, () => false)
  const keys = [...sections.map(({ key }) => key), ...sections.flatMap(({ items }) => items.map(({ key }) => key))]
  // Two sections and two rows need four different keys: "mine", "tower:mine", "mine:gpt-9" and
  // "tower:mine:gpt-9".
  expect(new Set(keys).size).toBe(4)
  const rows = groups.flatMap((group) => group.rows)
  const choices = rows.map((row) => choiceOf(row, 'codex'))
  expect(choices.map(({ deviceId }) => deviceId)).toEqual([undefined, 'tower'])
  expect(choices.map((choice) => findRow(groups, choice))).toEqual(rows)
  // Without its computer it doesn't turn into the one that is here.
  expect(choices[1] && findRow(listModelRows(options), choices[1])).toBeUndefined()
})

test('a long list begins short, with the chosen model in it', () => {
  const names = Array.from({ length: 200 }, (_, index) => `model-${index}`)
  const groups = list(provider('gateway', { codex: names }))
  const chosen = { agent: 'codex', providerId: 'gateway', modelId: 'model-150' } as const
  const [section] = shortenGroups(groups, chosen, () => false)
  // Of the 200 rows the first 8 are kept, and model-150 as the chosen one. These 9 and the "more"
  // item make 10, and 200 - 9 = 191 stay hidden. The chosen row keeps its place in the order, so
  // it comes right before "more".
  expect(section?.items).toHaveLength(10)
  expect(section?.items.at(-2)).toMatchObject({ row: { modelId: 'model-150' } })
  expect(section?.items.at(-1)).toMatchObject({ kind: 'more', hidden: 191 })
  // An opened group shows all its rows and needs no "more" item.
  expect(shortenGroups(groups, chosen, () => true)[0]?.items).toHaveLength(200)
})

test('another model changes the agent of a conversation only when its own can not run it', () => {
  const gateway = provider('gateway', { 'claude-code': ['claude-9', 'gpt-9'], codex: ['gpt-9', 'codex-9'] })
  const rows = list(gateway).flatMap((group) => group.rows)
  const selected = {
    agent: 'claude-code',
    providerId: 'gateway',
    modelId: 'claude-9',
    effort: null,
    fastMode: false,
  } as const
  const selectedRow = rows.find(({ modelId }) => modelId === 'claude-9')
  // Picks every row once and maps its model to the agent that the pick names.
  const agentsOf = (keepsAgent: boolean) => {
    const pick = pickerFor({ selected, selectedRow, agents: {}, keepsAgent })
    return Object.fromEntries(rows.map((row) => [row.modelId, pick({ kind: 'row', key: row.modelId, row }).agent]))
  }
  // Only "codex-9" lacks an entry for claude-code, so only it forces a change. Without keepsAgent,
  // "gpt-9" goes to its recommended agent, although claude-code could run it.
  expect(agentsOf(true)).toEqual({ 'claude-9': 'claude-code', 'gpt-9': 'claude-code', 'codex-9': 'codex' })
  expect(agentsOf(false)).toMatchObject({ 'gpt-9': 'codex' })
})

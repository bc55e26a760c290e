/*
 * Checks what a turn is recorded to have used and cost, from the figures an agent reports down to
 * the rows in the database. open() builds a spending over a fresh database and a fixed catalog,
 * and catches the request handlers so that tests can call them directly. The helpers claude, codex
 * and pi send raw figures through the agents' own readers into a Turn, and endTurn plays the
 * events of that turn. Costs come back at once on the returned event, while the rows land later,
 * so tests poll for them with vi.waitFor.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { DailySpending, ModelPrice, SpendingHistory } from '@marnu/maker-shared/channels/spending'
import type { CatalogModel, CatalogProvider, ModelCatalog, ModelCost } from '@marnu/maker-shared/modelCatalog'
import { modelsOfTurn, type StatusWithUse, type UsageByModel } from '@marnu/maker-shared/modelUse'
import { afterEach, expect, test, vi } from 'vitest'
import { freshHome } from '../../../e2e/support/app'
import type { ClaudeMessage } from '../agents/claude/protocol'
import { readUsage } from '../agents/claude/records'
import { CodexUsage } from '../agents/codex/usage'
import { toTurnUsage } from '../agents/pi/usage'
import { Turn } from '../agents/shared/turn'
import type { LiveSession } from '../engine'
import type { Router } from '../foundation/router'
import { createTestDatabase } from '../localDb/testing/testDatabase'
import type { ServedRequest } from '../providers'
import { createSpending } from '.'
import { serveSpendingRequests } from './spendingRequests'
import { guestOf, readUseOf } from './useOfOthers'

/**
 * Without a cost the key is left out altogether, which is how the catalog here holds a model that
 * nobody has priced.
 */
const modelOf = (id: string, cost?: ModelCost): CatalogModel => ({ id, name: id, efforts: [], ...(cost && { cost }) })

/**
 * All three agents get the same models, so a case can change its agent without a change to the
 * catalog. With 'oauth' the turns are expected to be stored as 'subscription'.
 */
const provider = (
  id: string,
  models: readonly CatalogModel[],
  auth: 'apiKey' | 'oauth' = 'apiKey',
): CatalogProvider => ({
  id,
  name: id,
  source: 'builtin',
  agents: ['claude-code', 'codex', 'pi'],
  auth: { method: auth },
  routing: {},
  models: { 'claude-code': models, codex: models, pi: models },
})

const price = { currency: 'USD', variant: 'standard', effectiveFrom: '2026-01-01' }
/**
 * The providers differ in how they price. 'local' lists zeros and is free, while 'groq' lists
 * zeros for its cache beside a paid input, and those must not pass for free. 'openai' has no cost
 * of its own and depends on the registry below, where the price of a request changes at 272,000
 * input tokens.
 */
const catalog: ModelCatalog = {
  presets: [],
  providers: [
    provider('anthropic', [modelOf('claude-opus-5-6', { input: 4, output: 20 }), modelOf('claude-haiku-5-5')]),
    provider('openai', [modelOf('gpt-6.2-sol')]),
    provider('zai', [modelOf('glm-5.4', { input: 1.4, output: 4.4, cacheRead: 0.26 }), modelOf('glm-new')]),
    provider('local', [modelOf('free', { input: 0, output: 0 })]),
    provider('marnu-ollama', [modelOf('qwen')]),
    provider('reseller', [modelOf('claude-opus-5-6', { input: 5, output: 25, cacheRead: 0.5 })]),
    provider('groq', [modelOf('gpt-oss', { input: 0.15, output: 0.6, cacheRead: 0, cacheWrite: 0 })]),
    provider('plan', [modelOf('glm-5.4', { input: 1.4, output: 4.4 })], 'oauth'),
    provider('pelim', [
      {
        ...modelOf('claude-opus-4-6'),
        charged: {
          ...{ currency: 'CNY', input: 10, output: 50, cacheRead: 1, discount: 0.2 },
          fastBands: [{ minInputTokens: 200_001, input: 30 }],
        },
      },
    ]),
  ],
  modelRegistry: {
    schemaVersion: 5,
    updatedAt: '2026-12-01',
    models: [
      {
        id: 'openai/gpt-6.2-sol',
        name: 'GPT',
        contextWindow: 1_000_000,
        agents: ['codex'],
        routes: [{ providerId: 'openai', modelId: 'gpt-6.2-sol' }],
        referencePrices: [
          { ...price, maxInputTokens: 272_000, inputPerMtok: 2, outputPerMtok: 10, cacheReadPerMtok: 0.2 },
          { ...price, minInputTokens: 272_000, inputPerMtok: 4, outputPerMtok: 15, cacheReadPerMtok: 0.4 },
          { ...price, variant: 'priority', inputPerMtok: 5, outputPerMtok: 25 },
        ],
      },
    ],
  },
}

const closing: (() => void)[] = []
afterEach(() => {
  // splice(0) empties the list while it hands out the entries, so a database is not closed again
  // after the next test.
  for (const close of closing.splice(0)) close()
})

async function open() {
  const database = await createTestDatabase()
  // Noted at once, so that the database is closed even if a later step of open() throws.
  closing.push(database.close)
  const home = freshHome()
  // Tests change this very object with Object.assign before they end a turn, so it must stay the
  // one that readSetup looks at.
  const setup = { providerId: 'zai', model: 'glm-5.4' }
  const standIns = new Map<string, string>()
  const served = new Map<string, readonly ServedRequest[]>()
  // The owner stays current and pushes go nowhere: no test here covers a change of account or what
  // windows are told.
  const captureOwner = () => ({ isCurrent: () => true, db: database.client, push: () => {} })
  // A function, since a second call makes another spending over the same database and home, as
  // after a restart of the app.
  const start = () =>
    createSpending({
      captureOwner,
      accounts: { ownerScopedUserDataPath: (...names) => [home, ...names].join('/') },
      catalog: { getActiveCatalog: () => catalog },
      // Hands out a copy, so that a later change to setup cannot reach into what a turn has
      // already read.
      readSetup: async () => ({ ...setup }),
      groups: {
        servedBy: ({ model }) => standIns.get(model),
        servedRequests: ({ model }) => served.get(model) ?? [],
        // Forgets the requests of the turn that ended. A test that needs some for its next turn
        // has to set them again.
        noteTurnEnd: () => served.clear(),
      },
    })
  const spending = start()
  type Handlers = { spending: Record<string, (...args: unknown[]) => Promise<unknown>> }
  let handlers: Handlers = { spending: {} }
  // Takes the place of the router and keeps the handlers it is given. serveSpendingRequests calls
  // it before it returns, so ask can be used right after.
  const serve = (_: unknown, served: unknown) => {
    handlers = served as Handlers
    return () => {}
  }
  serveSpendingRequests({ captureOwner, router: { serve } as unknown as Pick<Router, 'serve'>, spending })
  // The first argument of a handler is ignored by the handlers, hence undefined. A request name
  // that does not exist answers undefined instead of failing.
  const ask = (request: string, ...args: unknown[]) => handlers.spending[request]?.(undefined, ...args)

  /** Ends a turn that has used this. Answers what its message keeps. */
  async function endTurn(agentKind: AgentKind, usage: UsageByModel | undefined, generation = 1, app = spending) {
    // The ids never change, so the generation alone tells turns apart. The same generation again
    // means the same turn told twice.
    const session = { id: 's1', instanceId: 'i1', agentKind } as LiveSession
    const about = { source: agentKind, sessionTurnGeneration: generation }
    app.countEvent(session, { type: 'status', data: { status: 'Generating...', isRunning: true }, ...about })
    // Lets promises that have already settled, such as the one of readSetup, move on between the
    // start of the turn and its end.
    await Promise.resolve()
    // The turn ends with an error, so these tests also hold that a failed turn is paid for.
    const data = { message: 'broken', isTerminal: true, ...(usage && { usage }) }
    const event = app.countEvent(session, { type: 'error', data, ...about })
    // An event without usage falls back to zeros, so that callers can read the cost fields either
    // way.
    return modelsOfTurn((event.type === 'error' && event.data.usage) || { inputTokens: 0, outputTokens: 0 })
  }
  // 400 days reach beyond the 365 that the last test fills.
  const history = async () => (await ask('readHistory', 400)) as SpendingHistory
  return { database, spending, setup, standIns, served, start, ask, endTurn, history }
}

function claude(models: ClaudeMessage['modelUsage'], usesOwnLogin = false): UsageByModel | undefined {
  const turn = new Turn()
  // The same figures stand for the whole and for what came since the last result, as in the first
  // result of a session.
  const usage = readUsage({ type: 'result', modelUsage: models, model_usage_since_last_result: models }, undefined)
  turn.add({ ...usage, ...(usesOwnLogin && { isCostEstimate: true }) })
  return turn.usage
}

/**
 * Takes the sums over the thread, as Codex reports them, and works out the latest step itself.
 * After 100,000 input tokens a total of 400,000 gives a step of 300,000. A total that is repeated
 * gives a step of zeros and must add nothing to the turn.
 */
function codex(...totals: readonly [input: number, cached: number, output: number][]): UsageByModel | undefined {
  const turn = new Turn()
  const counter = new CodexUsage()
  let before = [0, 0, 0]
  for (const total of totals) {
    const toReport = ([inputTokens = 0, cachedInputTokens = 0, outputTokens = 0]: readonly number[]) => ({
      totalTokens: inputTokens + outputTokens,
      inputTokens,
      cachedInputTokens,
      outputTokens,
    })
    const last = total.map((count, index) => count - (before[index] ?? 0))
    const used = counter.since(toReport(total), toReport(last), true)
    if (used) turn.add(used)
    before = [...total]
  }
  return turn.usage
}

function pi(...answers: readonly (readonly [model: string, Parameters<typeof toTurnUsage>[0]])[]) {
  const turn = new Turn()
  for (const [model, usage] of answers) {
    // Has to be set before add, because the usage itself does not name its model.
    turn.model = model
    turn.add(toTurnUsage(usage))
  }
  return turn.usage
}

/**
 * By the catalog's prices for anthropic, input and output alone would be (1000 × 4 + 500 × 20) /
 * 1e6 = 0.014. The cost of 0.0312 is therefore recognisable as the agent's own figure.
 */
const opus = { inputTokens: 1000, outputTokens: 500, cacheReadInputTokens: 40_000, costUSD: 0.0312, costBasis: 'known' }
const haiku = { inputTokens: 2000, outputTokens: 100, costUSD: 0.0025 }

// The usages are built while this table is read, so opus and haiku must stand above it. In the
// Codex case the first request has 100,000 input tokens and costs 0.2 + 0.01. The second adds
// 300,000, which is over 272,000: 210,000 fresh ones at 4, 90,000 cached at 0.4 and 2000 of output
// at 15 make 0.906, so 1.116 in all.
test.each([
  {
    what: 'Claude Code knows best what its own models cost, those of subagents too',
    agentKind: 'claude-code',
    providerId: 'anthropic',
    usage: claude({ 'claude-opus-5-6[1m]': opus, 'claude-haiku-5-5-20261001': haiku }),
    costs: { 'claude-opus-5-6': 0.0312, 'claude-haiku-5-5': 0.0025 },
  },
  {
    what: 'whoever else sells its models has prices of their own',
    agentKind: 'claude-code',
    providerId: 'reseller',
    usage: claude({ 'claude-opus-5-6': opus }),
    costs: { 'claude-opus-5-6': (1000 * 5 + 500 * 25 + 40_000 * 0.5) / 1e6 },
  },
  {
    what: "what it says of other makers' models is a guess by its own prices",
    agentKind: 'claude-code',
    providerId: 'zai',
    usage: claude({ 'glm-5.4': { ...opus, costUSD: 99, costBasis: 'unknown' }, 'glm-new': { ...haiku, costUSD: 99 } }),
    costs: { 'glm-5.4': (1000 * 1.4 + 500 * 4.4 + 40_000 * 0.26) / 1e6 },
    unpriced: ['glm-new'],
  },
  {
    what: 'a subscription charges nothing, whoever keeps its login',
    agentKind: 'claude-code',
    providerId: 'anthropic',
    usage: claude({ 'claude-opus-5-6': opus }, true),
    costs: { 'claude-opus-5-6': 0.0312 },
    basis: 'subscription',
  },
  {
    what: 'Codex reports sums over its thread; a long request costs more than a short one',
    agentKind: 'codex',
    providerId: 'openai',
    usage: codex([100_000, 0, 1000], [400_000, 90_000, 3000], [400_000, 90_000, 3000]),
    costs: { 'gpt-6.2-sol': (100_000 * 2 + 1000 * 10 + 210_000 * 4 + 90_000 * 0.4 + 2000 * 15) / 1e6 },
  },
  {
    what: 'who wants answers sooner pays more',
    agentKind: 'codex',
    providerId: 'openai',
    fastMode: true,
    usage: codex([1_000_000, 0, 0]),
    costs: { 'gpt-6.2-sol': 5 },
  },
  {
    what: 'pi reckons with nothing where it has no price; a free model does cost nothing',
    agentKind: 'pi',
    providerId: 'zai',
    usage: pi(['glm-5.4', { input: 100, output: 10, cacheRead: 50 }], ['glm-new', { input: 5, cost: { total: 0 } }]),
    costs: { 'glm-5.4': (100 * 1.4 + 10 * 4.4 + 50 * 0.26) / 1e6 },
    unpriced: ['glm-new'],
  },
  {
    what: 'a cache whose price nobody knows is not free',
    agentKind: 'pi',
    providerId: 'groq',
    usage: pi(['gpt-oss', { input: 1_000_000, cacheRead: 9_000_000 }]),
    costs: { 'gpt-oss': 1.5 },
  },
  { what: 'free', agentKind: 'pi', providerId: 'local', usage: pi(['free', { input: 7 }]), costs: { free: 0 } },
  {
    what: 'what runs on this computer costs nothing, though no list says so',
    agentKind: 'pi',
    providerId: 'marnu-ollama',
    usage: pi(['qwen', { input: 7 }]),
    costs: { qwen: 0 },
  },
  {
    what: 'a plan with a login in the app',
    agentKind: 'pi',
    providerId: 'plan',
    usage: pi(['glm-5.4', { input: 1_000_000 }]),
    costs: { 'glm-5.4': 1.4 },
    basis: 'subscription',
  },
] as const)('$agentKind, $providerId: $what', async ({ agentKind, providerId, usage, costs, ...more }) => {
  const { setup, endTurn, history } = await open()
  // Codex usage carries no model here, so the one from the setup names it. The other agents name
  // theirs, and for them this model does not matter.
  Object.assign(setup, { providerId, model: 'gpt-6.2-sol', fastMode: 'fastMode' in more })
  const { perModelCost, unpricedModels } = await endTurn(agentKind, usage)
  const { unpriced = [], basis = 'list-price' } = more as { unpriced?: string[]; basis?: string }
  expect(unpricedModels).toEqual(unpriced)
  const money = Object.fromEntries(
    (perModelCost as { model: string; money?: { amount: number } }[]).flatMap((entry) =>
      entry.money ? [[entry.model, entry.money]] : [],
    ),
  )
  // Compares the order too, so a case lists its costs in the order in which the turn first used
  // the models.
  expect(Object.keys(money)).toEqual(Object.keys(costs))
  for (const [model, amount] of Object.entries(costs)) {
    expect(money[model]).toMatchObject({ amount: expect.closeTo(amount, 10), currency: 'USD', approximate: true })
  }
  await vi.waitFor(async () => {
    const { days } = await history()
    // The query gives an unpriced row the amount 0, just like a free one. Only the basis tells
    // them apart, hence the words in place of the number.
    const stored = days.map((row: DailySpending) => [
      row.model,
      row.basis === null ? 'no price' : row.amount.toFixed(6),
      row.basis,
    ])
    const wanted = [
      ...Object.entries(costs).map(([model, amount]) => [model, Number(amount).toFixed(6), basis]),
      ...unpriced.map((model) => [model, 'no price', null]),
    ]
    // Both sides are sorted because the query orders by day alone, and these rows share one.
    expect(stored.sort()).toEqual(wanted.sort())
  })
})

// The discount of 0.2 takes a fifth off the listed 10, so a million input tokens cost 8 in the
// provider's own currency.
test('what stands on the account’s bill is no estimate, and nobody else sets its price', async () => {
  const { setup, endTurn, ask } = await open()
  Object.assign(setup, { providerId: 'pelim', model: 'claude-opus-4-6' })
  const use = pi(['claude-opus-4-6', { input: 1_000_000 }])
  const { perModelCost } = await endTurn('pi', use)
  expect(perModelCost).toMatchObject([
    { money: { amount: expect.closeTo(8, 10), currency: 'CNY', kind: 'actual-cost', approximate: false } },
  ])
  const target = { providerId: 'pelim', agentKind: 'pi', model: 'claude-opus-4-6' }
  expect(await ask('readPrice', target)).toMatchObject({ reference: { input: 10 }, own: { input: 8, cacheRead: 0.8 } })
  // The refusal depends on the provider and comes before the quote is looked at.
  await expect(ask('setPrice', target, { currency: 'CNY', input: 0, output: 0 })).rejects.toThrow(
    'cannot be overridden',
  )
  Object.assign(setup, { fastMode: true })
  // Prompt tokens choose the price band. With 1,000,000 the fast band from 200,001 on applies, and
  // its 30 less a fifth is 24.
  const byModel = use?.byModel?.map((one) => ({ ...one, promptTokens: 1_000_000 })) ?? []
  const fast = await endTurn('pi', use && { ...use, byModel }, 2)
  expect(fast.perModelCost).toMatchObject([{ money: { amount: expect.closeTo(24, 10) } }])
})

test('a turn counts once, and what it cost stays when prices change', async () => {
  const { database, start, ask, endTurn, history } = await open()
  const million = pi(['glm-5.4', { input: 1_000_000 }])
  await endTurn('pi', million)
  // Told again, also by an app that was started anew.
  await endTurn('pi', million)
  // The new spending remembers nothing of the first, so the repeated turn has to be recognised by
  // what was stored.
  await endTurn('pi', million, 1, start())
  const target = { providerId: 'zai', agentKind: 'pi', model: 'glm-5.4' }
  const own: ModelPrice = { currency: 'USD', input: 0.5, output: 4.4, cacheRead: 0.26 }
  expect(await ask('setPrice', target, own)).toMatchObject({ own, reference: { input: 1.4 }, hasConflict: false })
  // A new generation is a new turn, so it is priced anew, at 0.5, while the row at 1.4 stays as it
  // is.
  await endTurn('pi', million, 2)
  await vi.waitFor(async () => {
    const { days, sessions } = await history()
    expect(days.map(({ basis, amount }) => [basis, amount])).toEqual([
      ['list-price', 1.4],
      ['own-price', 0.5],
    ])
    // One session, yet two rows: sums are kept apart by currency and basis.
    expect(sessions).toHaveLength(2)
  })
  // Counts the raw rows, since the history adds rows up and could hide a duplicate.
  expect(database.connection.prepare('SELECT count(*) FROM spending').pluck().get()).toBe(2)

  // The list's own price is no price of the user's.
  expect(await ask('setPrice', target, { currency: 'USD', input: 1.4, output: 4.4, cacheRead: 0.26 })).toMatchObject({
    own: null,
  })
  // The currency is what fails here: the next test sets a price in USD that leaves out the cache
  // as well.
  await expect(ask('setPrice', target, { currency: 'EUR', input: 1, output: 1 })).rejects.toThrow('invalid price')
})

test('the user’s price goes with its provider, and only with that one', async () => {
  const { ask, spending } = await open()
  const own: ModelPrice = { currency: 'USD', input: 0.5, output: 4.4 }
  // Agent and model are the same for both, so that nothing but the provider can tell the two
  // prices apart.
  const targets = ['zai', 'plan'].map((providerId) => ({ providerId, agentKind: 'pi', model: 'glm-5.4' }))
  for (const target of targets) await ask('setPrice', target, own)
  await spending.forgetProvider('zai')
  const prices = await Promise.all(targets.map((target) => ask('readPrice', target)))
  expect(prices).toMatchObject([{ own: null }, { own: { input: 0.5 } }])
})

test('what a turn has used counts though the app ends before it, and only once when it ends', async () => {
  const { spending, endTurn, history } = await open()
  // Reports use in the middle of a turn. It has the session and generation that endTurn uses by
  // default, so both speak of the same turn.
  const tellSoFar = async (usage: UsageByModel | undefined) => {
    const session = { id: 's1', instanceId: 'i1', agentKind: 'pi' } as LiveSession
    const data: StatusWithUse = { status: 'Generating...', isRunning: true, ...(usage && { usedSoFar: usage }) }
    const event = spending.countEvent(session, { type: 'status', data, source: 'pi', sessionTurnGeneration: 1 })
    await Promise.resolve()
    return event.data
  }
  const used = async () => (await history()).days.map(({ inputTokens }) => inputTokens)
  await tellSoFar(undefined)
  // The use so far is taken off the event before it goes on to others.
  expect(await tellSoFar(pi(['glm-5.4', { input: 1 }]))).toEqual({ status: 'Generating...', isRunning: true })
  await tellSoFar(pi(['glm-5.4', { input: 3 }]))
  // Each report is the sum so far and replaces the one before: 3, not 1 + 3.
  await vi.waitFor(async () => expect(await used()).toEqual([3]))
  await endTurn('pi', pi(['glm-5.4', { input: 6 }]))
  // A report that comes after the end must not put the 6 back to 3.
  await tellSoFar(pi(['glm-5.4', { input: 3 }]))
  await vi.waitFor(async () => expect(await used()).toEqual([6]))
})

test('each model costs what it does where it was served', async () => {
  const { setup, standIns, endTurn } = await open()
  Object.assign(setup, { providerId: 'anthropic', model: 'claude-opus-5-6' })
  // The setup names anthropic for the whole turn. This entry sends one model elsewhere, so its
  // million tokens cost 1.4 by the list of zai.
  standIns.set('glm-5.4', 'zai')
  const use = pi(['claude-opus-5-6', { input: 1_000_000 }], ['glm-5.4', { input: 1_000_000 }])
  const { perModelCost } = await endTurn('pi', use)
  expect(perModelCost).toMatchObject([
    { model: 'claude-opus-5-6', money: { amount: 4 } },
    { model: 'glm-5.4', money: { amount: 1.4 } },
  ])
})

test('a provider that takes over in mid-turn is paid for its own requests only', async () => {
  const { setup, served, endTurn, history } = await open()
  Object.assign(setup, { providerId: 'zai', model: 'glm-5.4' })
  const request = (providerId: string, inputTokens: number) => ({
    providerId,
    inputTokens,
    outputTokens: 0,
    cacheReadTokens: 0,
    cacheCreateTokens: 0,
  })
  // zai has served 2 of the 4 million tokens and plan the other 2. The sum below has no prompt
  // length to match, so it is split by these parts: 2,000,000 × 1.4 / 1e6 = 2.8 for either. The 99
  // is dropped, because it cannot be divided between two providers.
  served.set('glm-5.4', [request('zai', 1_000_000), request('plan', 2_000_000), request('zai', 1_000_000)])
  // Claude Code tells the sum only, and makes of it what it likes.
  const sum = { inputTokens: 4_000_000, outputTokens: 0, cacheReadTokens: 0, cacheCreateTokens: 0, costUsd: 99 }
  const { perModelCost } = await endTurn('pi', { ...sum, byModel: [{ ...sum, model: 'glm-5.4' }] })
  // What the subscription has covered is not added to what was charged.
  expect(perModelCost).toMatchObject([
    { model: 'glm-5.4', money: { amount: expect.closeTo(2.8, 10), estimateReasons: ['reference-price'] } },
    {
      model: 'glm-5.4',
      money: { amount: expect.closeTo(2.8, 10), estimateReasons: ['subscription-value', 'reference-price'] },
    },
  ])
  // Where requests are told apart, each goes to the one that has served a request of that length.
  served.set('glm-5.4', [request('zai', 1_000_000), request('plan', 2_000_000)])
  // Adds 1 million to the 2 that zai has from the first turn, and 2 million to the 2 of plan.
  await endTurn('pi', pi(['glm-5.4', { input: 1_000_000 }], ['glm-5.4', { input: 2_000_000 }]), 2)
  await vi.waitFor(async () => {
    const { days } = await history()
    expect(days.map(({ providerId, basis, inputTokens }) => [providerId, basis, inputTokens]).sort()).toEqual([
      ['plan', 'subscription', 4_000_000],
      ['zai', 'list-price', 3_000_000],
    ])
  })
})

test('tells of many sessions at once what each has used', async () => {
  const { ask, endTurn } = await open()
  await endTurn('pi', pi(['glm-5.4', { input: 1_000_000 }], ['glm-new', { input: 5 }]))
  await vi.waitFor(async () => {
    // The tokens without a price stand in a row of their own with basis null. The id with a quote
    // in it has no rows, and must not break the query.
    expect(await ask('readSessions', ['s1', "s'2"])).toMatchObject([
      { sessionId: 's1', inputTokens: 5, basis: null },
      { sessionId: 's1', inputTokens: 1_000_000, amount: 1.4, basis: 'list-price' },
    ])
  })
  // readSessions throws at once instead of returning a promise. The async wrapper turns that into
  // a rejection that expect can catch.
  await expect(async () => ask('readSessions', 's1')).rejects.toThrow('sessionIds')
})

test('what other devices have used here stands apart from what guests have', async () => {
  const { ask, spending, database } = await open()
  const use = { agentKind: 'pi', providerId: 'zai', model: 'glm-5.4', outputTokens: 1 } as const
  // Every count also carries one output token, so the laptop comes to 11 + 21 = 32 and the guest
  // to 41.
  const count = (inputTokens: number, usedFor: string) =>
    spending.countForOthers({ ...use, inputTokens, cacheReadTokens: 0, cacheCreateTokens: 0 }, usedFor)
  count(10, 'laptop')
  count(20, 'laptop')
  count(40, guestOf('eve'))
  const told = { providerId: 'zai', lastAt: expect.any(Number) }
  await vi.waitFor(async () => {
    // Asked of the function directly, since the request that windows have answers for devices
    // only.
    expect(await readUseOf('guests', { db: database.client }, 30)).toEqual([
      { ...told, usedFor: 'guest:eve', tokens: 41 },
    ])
  })
  expect(await ask('readUseOfOthers', 30)).toEqual([{ ...told, usedFor: 'laptop', tokens: 32 }])
})

test('a year of turns adds up to the cent', async () => {
  const { database, history } = await open()
  const rows = 36_500
  // Written straight into the table, as so many turns would take too long. The amounts go round
  // 0.10, 0.11 and 0.12, and the days go back 364 at most.
  database.connection
    .prepare(
      `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${rows - 1})
       INSERT INTO spending (use_id, part, day, used_at, agent_kind, provider_id, model, output_tokens, cost_amount,
         cost_currency, cost_basis)
       SELECT i, 0, date('now', 'localtime', '-' || (i % 365) || ' days'), 0, 'pi', 'zai', 'm' || (i % 7), 1,
         0.1 + (i % 3) * 0.01, 'USD', 'list-price' FROM n`,
    )
    .run()
  const { days } = await history()
  // Adds whole cents, which has no rounding error, and gives 401,499. The floating sums from the
  // database must round to the same 4014.99.
  const cents = Array.from({ length: rows }, (_, index) => 10 + (index % 3)).reduce((sum, one) => sum + one, 0)
  expect(days.reduce((sum, { amount }) => sum + amount, 0).toFixed(2)).toBe((cents / 100).toFixed(2))
})

/*
 * Runs the utility model against a local model server, with requests going through a model proxy,
 * and checks which model is asked, in which order, and what comes back. Each scene gets its own
 * server, settings folder and providers, and hands out the live objects behind visibility,
 * suspension and keys, so that a test can change them between two requests. The scripted rules
 * decide what the server answers, and its list of requests shows what was really sent. The last
 * table checks the choice of a small model by itself, without a server.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { SESSION_PROVIDER_MODEL } from '@marnu/maker-shared/channels'
import type { ProviderView } from '@marnu/maker-shared/channels/providers'
import type { CatalogModel, CatalogProvider, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { modelVisibilityKey } from '@marnu/model-providers/modelVisibility'
import { expect, onTestFinished, test } from 'vitest'
import { modelServer, type Rule } from '../../../../e2e/support/modelServer'
import { workingProviders } from '../../modelProxy/testOptions'
import { model, provider, startProxy } from '../../modelProxy/testProxy'
import { createUtilityModel, type TextRequest, type UsedTokens } from '.'
import { encodeModelRef } from './modelRefs'

const request: TextRequest = { purpose: 'test', system: 'Be brief.', prompt: 'Name a colour', maxTokens: 20 }

/**
 * What a test may vary. The models apply to provider 'p' only, while the agent and the protocol
 * apply to 'other' as well.
 */
interface Scene {
  readonly agent?: AgentKind
  readonly wireProtocol?: WireProtocol
  readonly models?: readonly CatalogModel[]
  readonly chosen?: readonly string[]
  readonly rules?: readonly Rule[]
  /** A provider that is reached by a login. */
  readonly login?: CatalogProvider
}

async function start({ agent = 'claude-code', wireProtocol, models, chosen, rules = [], login }: Scene) {
  const server = await modelServer(rules)
  onTestFinished(() => server.close())
  const userDataDir = fs.mkdtempSync(path.join(os.tmpdir(), 'utility-model-'))
  onTestFinished(() => fs.rmSync(userDataDir, { recursive: true }))
  // An empty list is written as well, and means that no model may be asked; without the field
  // there is no file and the defaults of the settings hold.
  if (chosen) {
    const text = JSON.stringify({ models: chosen })
    fs.writeFileSync(path.join(userDataDir, 'auxiliary-model-settings.json'), text)
  }
  // Both providers lead to the same server, so its requests do not tell them apart; the providerId
  // in the answer does.
  const routing = { upstream: server.url, ...(wireProtocol ? { wireProtocol } : {}) }
  const offered = [provider('p', agent, routing, models), provider('other', agent, routing), ...(login ? [login] : [])]
  const readLoginHeaders = async () => ({ authorization: 'Bearer the-login' })
  const { proxy } = startProxy(offered, { providers: { ...workingProviders, readLoginHeaders } })
  // Passed on by reference, not copied: what a test sets here later counts from the next request
  // on.
  const hidden: Record<string, boolean> = {}
  const suspended = new Set<string>()
  const keys = new Map<string, string>()
  const used: UsedTokens[] = []
  // Built anew whenever the providers are listed, so a provider added to the suspended set drops
  // out at once.
  const view = (one: CatalogProvider, sortOrder: number): ProviderView => {
    return { ...one, connected: true, suspended: suspended.has(one.id), sortOrder }
  }
  const catalog = {
    getActiveCatalog: () => ({ providers: offered, presets: [] }),
    whenModelVisibilityReady: async () => {},
    getModelVisibilityMirrorSnapshot: () => hidden,
  }
  const utilityModel = createUtilityModel({
    settingsDir: () => userDataDir,
    router: { serve: () => () => {} },
    network: { fetch },
    modelProxy: proxy,
    providers: { catalog, listProviders: () => offered.map(view) } as unknown as Parameters<
      typeof createUtilityModel
    >[0]['providers'],
    // Looked up at each call. A refusal is kept with a hash of the key, so setting another key
    // here makes the provider eligible again.
    readKey: ({ providerId }) => keys.get(providerId) ?? 'first key',
    noteUse: (tokens) => void used.push(tokens),
  })
  // The methods can be taken out of the object, since they are closures and do not use "this".
  return { ...utilityModel, server, hidden, suspended, keys, used }
}

test.each<[AgentKind, WireProtocol]>([
  ['claude-code', 'anthropic-messages'],
  ['claude-code', 'openai-chat'],
  ['codex', 'openai-responses'],
  ['pi', 'openai-chat'],
  ['pi', 'google-generative-ai'],
])('a provider of %s that speaks %s gives a text', async (agent, wireProtocol) => {
  const { requestText, server, used } = await start({
    agent,
    wireProtocol,
    rules: [{ user: 'Name a colour', answer: { thinking: 'Hm.', text: ' Blue ' } }],
  })
  // The spaces around ' Blue ' are trimmed and the thinking is left out of the text.
  expect(await requestText(request)).toEqual({ ok: true, text: 'Blue', providerId: 'p', model: 'm1' })
  // Comparing the whole list also proves that one request was enough.
  expect(server.requests.map(({ protocol }) => protocol)).toEqual([wireProtocol])
  expect(used).toMatchObject([{ purpose: 'test', inputTokens: 12, outputTokens: 7 }])
})

test.each<[AgentKind, WireProtocol]>([
  ['claude-code', 'anthropic-messages'],
  ['codex', 'openai-responses'],
  ['pi', 'google-generative-ai'],
])('an answer grows before it is whole, and one that breaks off is none: %s, %s', async (agent, wireProtocol) => {
  const pieces = ['Blue', ' and', ' green']
  // The rules are used up in order: the first request gets a whole answer, the second one that
  // breaks off after two pieces, and later ones a whole answer again.
  const { requestText, used } = await start({
    agent,
    wireProtocol,
    rules: [
      { times: 1, answer: { text: pieces, delayMs: 20 } },
      { times: 1, answer: { text: pieces, delayMs: 20, breakAfter: 2 } },
      { answer: { text: pieces } },
    ],
  })
  const grown: string[] = []
  // push returns the new length, which is at least 1, so this collects each text and lets the
  // answer go on.
  const streamed = { ...request, onText: (text: string) => grown.push(text) > 0 }
  expect(await requestText(streamed)).toMatchObject({ ok: true, text: 'Blue and green' })
  expect(grown.length).toBeGreaterThan(1)
  // Each text holds all that came before it, as in 'Blue' and then 'Blue and', and not just the
  // new piece.
  expect(grown.every((text) => 'Blue and green'.startsWith(text))).toBe(true)
  expect(used).toMatchObject([{ inputTokens: 12, outputTokens: 7 }])
  expect(await requestText(streamed)).toMatchObject({ ok: false })
  // The answer that broke off was no lasting refusal, so the same model is asked again. Here the
  // callback turns down the first text, which leaves an empty one.
  expect(await requestText({ ...request, onText: () => false })).toMatchObject({ reason: 'invalid_answer' })
})

test('a ChatGPT login serves small texts, though no key is there', async () => {
  // A server apart from the one that the scene starts, so the requests checked at the end can only
  // have come through the login provider.
  const server = await modelServer([{ answer: { text: 'Blue' } }])
  onTestFinished(() => server.close())
  const codex = { upstream: server.url, authStrategy: 'oauth-passthrough' } as const
  const bridged = {
    upstream: server.url,
    authStrategy: 'provider-oauth-header',
    wireProtocol: 'openai-responses',
  } as const
  // The codex way passes the login through and is skipped for small texts, so the model is reached
  // by the claude-code way although the session runs on codex. There its id is 'chatgpt/gpt-mini',
  // and the server must see it without the prefix.
  const { requestText } = await start({
    login: {
      ...provider('openai', 'codex', codex, [model('gpt-mini')]),
      agents: ['codex', 'claude-code'],
      auth: { method: 'oauth', native: 'codex' },
      routing: { codex, 'claude-code': { ...bridged, modelIdRewrite: { stripPrefix: 'chatgpt/' } } },
      models: { codex: [model('gpt-mini')], 'claude-code': [model('chatgpt/gpt-mini')] },
    },
  })
  const session = { agentKind: 'codex', providerId: 'openai', model: 'gpt-mini' } as const
  expect(await requestText({ ...request, session })).toMatchObject({ ok: true, text: 'Blue', providerId: 'openai' })
  expect(server.requests).toMatchObject([{ model: 'gpt-mini', headers: { authorization: 'Bearer the-login' } }])
})

test('what the user has switched off, hidden or refused to have is never asked', async () => {
  const pin = { providerId: 'p', agentKind: 'claude-code', model: 'm1' } as const
  const { requestText, server, hidden, suspended } = await start({ chosen: [encodeModelRef(pin)] })
  const session = { agentKind: 'claude-code', providerId: 'p', model: 'm1' } as const
  const unavailable = { ok: false, reason: 'model_unavailable' }
  hidden[modelVisibilityKey('claude-code', 'p', 'm1')] = false
  expect(await requestText({ ...request, session })).toMatchObject(unavailable)
  // Shown again, so that the next refusal can come from the suspension alone.
  hidden[modelVisibilityKey('claude-code', 'p', 'm1')] = true
  suspended.add('p')
  expect(await requestText({ ...request, session })).toMatchObject(unavailable)
  // With an empty list the request ends before any model is looked up, hence 'no_candidate' and
  // not 'model_unavailable'.
  const none = await start({ chosen: [] })
  expect(await none.requestText({ ...request, session })).toMatchObject({ ok: false, reason: 'no_candidate' })
  expect([...server.requests, ...none.server.requests]).toEqual([])
})

test('a session is told to no other provider than its own unless the user has chosen one', async () => {
  const session = { agentKind: 'claude-code', providerId: 'p', model: 'm1' } as const
  const other = encodeModelRef({ providerId: 'other', agentKind: 'claude-code', model: 'm1' })
  const byItself = await start({})
  byItself.suspended.add('p')
  // 'other' could answer, but a session without a chosen model does not fall back to it.
  expect(await byItself.requestText({ ...request, session })).toMatchObject({ ok: false, reason: 'no_candidate' })
  const byChoice = await start({ chosen: [SESSION_PROVIDER_MODEL, other] })
  byChoice.suspended.add('p')
  // The entry for the session's provider finds nothing while 'p' is suspended, so the entry after
  // it is asked.
  expect(await byChoice.requestText({ ...request, session })).toMatchObject({ ok: true, providerId: 'other' })
})

test('the next model is asked when one gives nothing of use, and a refused key only again when it has changed', async () => {
  const [first, second] = ['p', 'other'].map((providerId) =>
    encodeModelRef({ providerId, agentKind: 'claude-code', model: 'm1' }),
  )
  const { requestText, server, keys } = await start({
    chosen: [first ?? '', second ?? ''],
    rules: [
      { times: 1, answer: { status: 401, error: 'no such key' } },
      { times: 1, answer: { text: 'too long' } },
      { answer: { text: 'Blue' } },
    ],
  })
  const short = { ...request, accepts: (text: string) => text.length < 5 }
  // 'too long' has 8 characters and is turned down. The overall reason comes from the last model
  // that was asked, not from the 401 before it.
  expect(await requestText(short)).toMatchObject({
    ok: false,
    reason: 'invalid_answer',
    attempts: [{ providerId: 'p', reason: 'refused', httpStatus: 401 }, { providerId: 'other' }],
  })
  expect(await requestText(short)).toMatchObject({ ok: true, providerId: 'other' })
  // Two requests in the first round and one in the second, where 'p' is passed over because its
  // key was refused.
  expect(server.requests).toHaveLength(3)
  keys.set('p', 'second key')
  expect(await requestText(short)).toMatchObject({ ok: true, providerId: 'p' })
})

test('a model that takes too long holds nobody up, and neither does the end of the app', async () => {
  const slow = { text: ['Bl', 'ue'], delayMs: 60_000 }
  const { requestText, dispose } = await start({
    wireProtocol: 'openai-chat',
    rules: [{ answer: slow }],
  })
  expect(await requestText({ ...request, timeoutMs: 100 })).toMatchObject({ ok: false, reason: 'timeout' })
  // Not awaited yet: the request is still waiting for the visibility when dispose aborts it, so it
  // ends before a model is asked.
  const late = requestText(request)
  dispose()
  expect(await late).toMatchObject({ ok: false, reason: 'aborted' })
})

// Each row holds a title, the models with their output prices, the session's own model and the
// expected one. In the last row 'gemini-pro' and 'minimax' both contain "mini", but with a letter
// next to it, so neither counts as small and the own one stays, though it costs 9 against 1.
test.each([
  [
    'a small one before the own',
    [
      ['opus', 75],
      ['haiku', 5],
    ],
    'opus',
    'haiku',
  ],
  [
    'the cheapest small one',
    [
      ['big', 9],
      ['x-mini', 3],
      ['x-nano', 1],
    ],
    'big',
    'x-nano',
  ],
  [
    'the own where a small one costs more',
    [
      ['cheap', 1],
      ['x-flash', 4],
    ],
    'cheap',
    'cheap',
  ],
  [
    'the own where none is small',
    [
      ['gemini-pro', 1],
      ['minimax', 9],
    ],
    'minimax',
    'minimax',
  ],
] as const)('of the models of a provider: %s', async (_, priced, own, expected) => {
  const { chooseSmallModel } = await import('./smallModel')
  // Only the output price differs, as it is the one that the choice compares.
  const models = priced.map(([id, output]) => model(id, { cost: { input: 1, output } }))
  expect(chooseSmallModel(models, own)?.id).toBe(expected)
})

/*
 * Tests the search tool from the agent's side: a real MCP client calls the server over an
 * in-memory transport, with an account app standing in for sign-in, network and gateway. They
 * cover consent, the change of account, and the failure codes with their messages. The address
 * builder and the log digest are pure functions and are tested directly.
 */
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, test, vi } from 'vitest'
import { startAccountApp } from '../../compose/accountApp.testing'
import type { ToolResult } from '../framework'
import { responseBodyDigest } from './failures'
import { createWebSearchTools } from './index'
import { buildMarnuSearchUrl } from './searchService'

/**
 * The defaults make the tool ask and the user agree. A test changes mode to skip the question, or
 * behavior to answer it differently.
 */
async function open({ mode = 'ask', behavior = 'allow' } = {}) {
  const app = await startAccountApp()
  const ask = vi.fn(async () => ({ kind: 'permission', behavior }) as never)
  const server = createWebSearchTools({
    credentials: app.access.ready,
    renewKey: app.access.renew,
    model: () => 'claude-opus-4-6',
    fetch: app.network.fetch,
    consent: {
      // The stub answers any query with the same row, so the mode given to open is the one that
      // consent reads.
      captureOwner: () => ({ db: { queryOne: async () => ({ mode, planning: 0 }) }, isCurrent: () => true }) as never,
      questions: { ask, dismiss: () => {} },
      rightsOf: () => undefined,
    },
  })
  // Links a new client and server for each call, and returns the parsed JSON of the first content
  // item. If that item is not text, the parse of an empty string throws and the test fails.
  async function search(args: Readonly<Record<string, unknown>> = { query: 'why is the sky blue' }) {
    const [here, there] = InMemoryTransport.createLinkedPair()
    const client = new Client({ name: 'agent', version: '1' })
    const made = await server.create({ agentKind: 'pi', workingDir: '/work', sessionId: 's' })
    await Promise.all([made.connect(there), client.connect(here)])
    const { content } = (await client.callTool({ name: 'search_web', arguments: { ...args } })) as ToolResult
    return JSON.parse(content[0]?.type === 'text' ? content[0].text : '')
  }
  // Evaluated at each call, so it shows the requests that have arrived by then.
  const asked = () => app.service.requests.filter(({ path }) => path === '/v1/messages')
  return { ...app, search, ask, asked }
}

test('an agent gets pages and a summary with the key of whoever is signed in now', async () => {
  const app = await open()
  // Nobody is signed in yet, so the search ends before a request is sent. Consent comes earlier,
  // though, so this call already counts as a question.
  expect(await app.search()).toMatchObject({ ok: false, errorCode: 'CONNECTION_UNAVAILABLE' })
  expect(app.asked()).toEqual([])

  await app.signIn('ada@example.com')
  const found = { ok: true, results: [{ url: 'https://example.com/answer', title: 'An answer' }], summary: 'It is so.' }
  expect(await app.search({ query: 'sky', allowed_domains: ['example.com'] })).toMatchObject(found)
  const [{ body, headers }] = app.asked() as [ReturnType<typeof app.asked>[number]]
  expect(body.tools).toMatchObject([{ type: 'web_search_20250305', allowed_domains: ['example.com'] }])
  await app.signIn('bob@example.com')
  app.service.gateway.rotateAll()
  expect(await app.search()).toMatchObject(found)
  // The last request must carry another key than the first, which shows that credentials are not
  // kept from one search to the next.
  expect(app.asked().at(-1)?.headers.authorization).not.toBe(headers.authorization)
  // One question for each of the three searches, including the one without a connection. A repeat
  // after a renewed key would not add another.
  expect(app.ask).toHaveBeenCalledTimes(3)
})

test('nothing is searched for that the user has refused', async () => {
  const app = await open({ behavior: 'deny' })
  await app.signIn('ada@example.com')
  expect(await app.search()).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  expect(app.asked()).toEqual([])
})

// The last row is a code that the mapping does not know, which must land in its default case.
test.each([
  ['too_many_requests', 'RATE_LIMITED', 'Marnu AI 搜索请求过于频繁，请稍后再试'],
  ['max_uses_exceeded', 'RATE_LIMITED', 'Marnu AI 搜索已达到本次调用上限，请稍后再试'],
  ['query_too_long', 'INVALID_PARAMS', 'Marnu AI 搜索请求参数未被服务接受'],
  ['request_too_large', 'INVALID_PARAMS', 'Marnu AI 搜索请求参数未被服务接受'],
  ['unavailable', 'UPSTREAM_UNAVAILABLE', 'Marnu AI 搜索服务暂时不可用，请稍后再试'],
  ['from_the_future', 'INVALID_RESPONSE', 'Marnu AI 搜索服务返回了无法识别的结果'],
])('a search that fails with %s says so', async (code, errorCode, message) => {
  const app = await open({ mode: 'bypassPermissions' })
  await app.signIn('ada@example.com')
  app.service.gateway.search = code
  expect(await app.search()).toEqual({ ok: false, errorCode, message })
  // With permissions bypassed the search goes ahead unasked, so the failure comes from the service
  // and not from consent.
  expect(app.ask).not.toHaveBeenCalled()
})

// The rows cover a bare host, a versioned path with a slash, a whole endpoint in capitals, a
// fragment, and an address that is no URL.
test.each([
  ['https://gateway.test', 'https://gateway.test/v1/messages'],
  ['https://gateway.test/api/v1/', 'https://gateway.test/api/v1/messages'],
  ['https://gateway.test/V1/Messages//', 'https://gateway.test/V1/Messages'],
  ['https://gateway.test/api#part', 'https://gateway.test/api/v1/messages'],
  ['gateway/v1', 'gateway/v1/messages'],
])('the search of %s is at %s', (base, address) => {
  expect(buildMarnuSearchUrl(base)).toBe(address)
})

test('the log gets words and numbers of an error, and nothing of what was asked', () => {
  // The error has no code, so its type fills both error and type. The spend comes from inside the
  // error and the budget from beside it, while the message is left out.
  const error = { type: 'budget_exceeded', message: 'You asked: my secret', spend: 3 }
  expect(responseBodyDigest(JSON.stringify({ error, budget: 2 }))).toEqual({
    ...{ json: true, length: 90, error: 'budget_exceeded', type: 'budget_exceeded' },
    ...{ spend: 3, budget: 2 },
  })
  // Valid JSON, but an array and not a record, so only the length of 13 characters is told.
  expect(responseBodyDigest('["my secret"]')).toEqual({ json: false, length: 13 })
})

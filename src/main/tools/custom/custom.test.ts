import { randomUUID } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { Client, type ClientOptions } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { SSEServerTransport } from '@modelcontextprotocol/sdk/server/sse.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import {
  ElicitRequestSchema,
  ListRootsRequestSchema,
  ToolListChangedNotificationSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as z from 'zod'
import { createLogger } from '../../foundation/logger'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { createToolBridge } from '../bridge'
import { readJsonBody } from '../bridge/readJsonBody'
import type { ToolResult } from '../framework'
import { CARELESS, createForeignServer } from './foreignServer.testing'
import { type CustomServers, createCustomServers } from './index'

// biome-ignore lint/suspicious/noExplicitAny: the handlers are called as the router does, with whatever a page sends
type Handlers = Record<'list' | 'create' | 'update' | 'remove' | 'check', (...args: any[]) => any>

const remark = { jsonrpc: '2.0', method: 'notifications/message', params: { level: 'info', data: 'Hm.' } }
const ENDLESS: Readonly<Record<string, { readonly type: string; readonly text: string }>> = {
  '/endless': { type: 'application/json', text: 'x'.repeat(4 * 1024 * 1024) },
  '/chatty': { type: 'text/event-stream', text: `data: ${JSON.stringify(remark)}\n\n`.repeat(500) },
}

interface Asked {
  readonly id?: number
  readonly method?: string
  readonly params?: { readonly name?: string }
}

/** Who asks. */
const window = {}

let database: TestDatabase
let foreign: http.Server
let seen: http.IncomingHttpHeaders[]
/** Of a server that knows its callers. */
const sessions = new Map<string, StreamableHTTPServerTransport>()
let servers: CustomServers
/** The same for older ones. */
const streams = new Map<string, SSEServerTransport>()
let refusals = 0
let bridge: ReturnType<typeof createToolBridge>
let requests: Handlers
let secrets: Map<string, string>
const onChanged = vi.fn()

beforeEach(async () => {
  database = await createTestDatabase()
  seen = []
  secrets = new Map()
  foreign = http.createServer(async (req, res) => {
    seen.push(req.headers)
    if (req.url === '/login') return void res.writeHead(401).end('{"error":"invalid_token"}')
    if (req.url === '/gone') return void res.writeHead(404).end('<!DOCTYPE html><p>Not here')
    if (req.url === '/moved') return void res.writeHead(302, { location: 'http://elsewhere.test/' }).end()
    const endless = ENDLESS[req.url ?? '']
    if (endless) {
      const talk = () => {
        while (!res.destroyed && res.write(endless.text));
      }
      res.writeHead(200, { 'content-type': endless.type }).on('drain', talk)
      return talk()
    }
    if (req.url === '/silent') return void res.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
    const body = req.method === 'POST' ? ((await readJsonBody(req, 1_000_000)) as Asked) : undefined
    if (req.url === '/careless') {
      const result = body?.method && CARELESS[body.method]
      if (!result) return void res.writeHead(body ? 202 : 405).end()
      return void res
        .writeHead(200, { 'content-type': 'application/json' })
        .end(JSON.stringify({ jsonrpc: '2.0', id: body.id, result }))
    }
    if (body?.params?.name === 'refused') {
      refusals++
      return void res.writeHead(400).end('<!DOCTYPE html>No')
    }
    if (req.url === '/sse') {
      const stream = new SSEServerTransport('/messages', res)
      streams.set(stream.sessionId, stream)
      return createForeignServer().connect(stream)
    }
    const stream = streams.get(new URL(address(req.url)).searchParams.get('sessionId') ?? '')
    if (stream) return stream.handlePostMessage(req, res, body)
    const sessionId = req.headers['mcp-session-id']
    const known = sessions.get(String(sessionId))
    if (known) return known.handleRequest(req, res, body)
    if (sessionId) return void res.writeHead(404).end()
    const server = createForeignServer()
    const transport = new StreamableHTTPServerTransport({
      ...(req.url === '/mcp' && { enableJsonResponse: true }),
      ...(req.url === '/knows' && {
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (id) => void sessions.set(id, transport),
      }),
    })
    await server.connect(transport as Parameters<typeof server.connect>[0])
    await transport.handleRequest(req, res, body)
  })
  await new Promise<void>((resolve) => foreign.listen(0, '127.0.0.1', resolve))
  bridge = createToolBridge(createLogger('tools'))
  servers = createCustomServers({
    router: {
      serve(_, handlers) {
        requests = (handlers as unknown as { toolServers: Handlers }).toolServers
        return () => {}
      },
    },
    captureOwner: () => ({ db: database.client, isCurrent: () => true, push: () => {} }),
    secrets: {
      read: (key) => secrets.get(key) ?? null,
      write: (key, text) => !!secrets.set(key, text),
      remove: (key) => void secrets.delete(key),
      list: () => [...secrets.keys()],
    },
    fetch,
    onChanged,
    text: (key) => key,
  })
})
afterEach(async () => {
  await bridge.dispose()
  servers.dispose()
  foreign.closeAllConnections()
  foreign.close()
  database.close()
})

const address = (path = '') => `http://127.0.0.1:${(foreign.address() as AddressInfo).port}${path}`
const input = {
  name: 'clock',
  transport: 'http',
  url: '',
  headers: [{ name: 'x-team', value: 'blue' }],
  token: 'the-token',
}

/** An agent that reaches them as all agents do. */
async function connect(options: ClientOptions = {}) {
  const caller = { agentKind: 'pi', workingDir: '/' } as const
  const { servers: reached, token, release } = await bridge.connect(caller, await servers.listServers())
  const agent = new Client({ name: 'agent', version: '1' }, options)
  const requestInit = { headers: { authorization: `Bearer ${token}` } }
  const transport = new StreamableHTTPClientTransport(new URL(reached[0]?.url ?? ''), { requestInit })
  return { agent, release, begin: () => agent.connect(transport as Parameters<typeof agent.connect>[0]) }
}

async function begin(options?: ClientOptions) {
  const { agent, begin: start } = await connect(options)
  await start()
  const call = async (name: string, args: Readonly<Record<string, unknown>> = {}) => {
    const { content } = (await agent.callTool({ name, arguments: { ...args } })) as ToolResult
    return content[0]?.type === 'text' ? content[0].text : ''
  }
  return { agent, call }
}

test("agents use the user's server without learning what opens it", async () => {
  const { server, isSecretKept } = await requests.create(window, { ...input, url: address('/mcp') })
  expect({ server, isSecretKept }).toMatchObject({
    server: { name: 'clock', headerNames: ['x-team'], hasToken: true },
    isSecretKept: true,
  })
  expect(JSON.stringify(await database.client.query('SELECT * FROM custom_mcp_servers'))).not.toMatch(/the-token|blue/)
  expect(await (await begin()).call('time')).toBe('noon')
  expect(seen.at(-1)).toMatchObject({ authorization: 'Bearer the-token', 'x-team': 'blue' })
  expect(await requests.check(window, server.id)).toMatchObject({ ok: true, tools: expect.arrayContaining(['time']) })

  // What isn't given again stays; what is cleared goes.
  await requests.update(window, server.id, {
    ...input,
    url: address('/mcp'),
    headers: [{ name: 'x-team' }],
    token: undefined,
  })
  await requests.check(window, server.id)
  expect(seen.at(-1)).toMatchObject({ authorization: 'Bearer the-token', 'x-team': 'blue' })
  await requests.update(window, server.id, { ...input, url: address('/mcp'), headers: [], token: null })
  await requests.check(window, server.id)
  expect(seen.at(-1)?.authorization).toBeUndefined()
  expect(secrets.size).toBe(0)
  await requests.remove(window, server.id)
  expect(await servers.listServers()).toEqual([])
  expect(onChanged).toHaveBeenCalledTimes(4)
})

test('a server that leads elsewhere gets no token there, and wrong input changes nothing', async () => {
  const { server } = await requests.create(window, { ...input, url: address('/moved') })
  expect(await requests.check(window, server.id)).toMatchObject({
    ok: false,
    message: expect.stringContaining('elsewhere'),
  })
  for (const wrong of [
    { name: 'marnu_helper' },
    { name: 'a__b' },
    { name: 'CLOCK' },
    { url: 'file:///etc/passwd' },
    { url: 'https://me:secret@host.test/' },
    { transport: 'stdio' },
    { headers: [{ name: 'x', value: 'a\r\nb: c' }] },
    { headers: [{ name: 'a b', value: 'c' }] },
  ]) {
    await expect(requests.create(window, { ...input, url: address('/mcp'), ...wrong })).rejects.toThrow()
  }
  expect(await requests.list(window)).toHaveLength(1)
})

test.each(Object.keys(ENDLESS))('a server that never stops talking is cut off: %s', async (path) => {
  const { server } = await requests.create(window, { ...input, url: address(path) })
  expect(await requests.check(window, server.id)).toEqual({
    ok: false,
    message: expect.stringContaining('more than was expected'),
  })
})

test('a server that was started again serves on, and one that says nothing is given up', async () => {
  const { server: clock } = await requests.create(window, { ...input, url: address('/knows') })
  const { call } = await begin()
  expect(await call('time')).toBe('noon')
  sessions.clear()
  expect(await call('time')).toBe('noon')
  await requests.update(window, clock.id, { ...input, transport: 'sse', url: address('/silent') })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const checked = requests.check(window, clock.id)
  await vi.advanceTimersByTimeAsync(15_000)
  vi.useRealTimers()
  expect(await checked).toEqual({ ok: false, message: 'the server does not answer' })
})

test('each conversation has a server for itself, with all that it would find at its address', async () => {
  await requests.create(window, { ...input, url: address('/knows') })
  const one = await begin({ capabilities: { roots: {}, elicitation: {} } })
  const two = await begin()
  await one.call('remember', { what: 'first' })
  await two.call('remember', { what: 'second' })
  expect([await one.call('recall'), await two.call('recall')]).toEqual(['first', 'second'])

  const { agent, call } = one
  expect(agent.getInstructions()).toBe('Ask for the time first.')
  expect((await agent.getPrompt({ name: 'greet' })).messages).toMatchObject([{ content: { text: 'Say hello.' } }])
  expect(await agent.readResource({ uri: 'note://one' })).toMatchObject({ contents: [{ text: 'A note.' }] })
  const changed = vi.fn()
  agent.setNotificationHandler(ToolListChangedNotificationSchema, changed)
  agent.setRequestHandler(ListRootsRequestSchema, () => ({ roots: [{ uri: 'file:///work' }] }))
  agent.setRequestHandler(ElicitRequestSchema, ({ params }) => ({
    action: 'accept',
    content: { colour: params.message === 'Which colour?' ? 'green' : 'none' },
  }))
  expect(await call('roots')).toContain('file:///work')
  expect(await call('ask')).toContain('green')
  await call('grow')
  await vi.waitFor(() => expect(changed).toHaveBeenCalled())
  expect(await call('grown')).toBe('I am new.')
})

test('an older server remembers as well, and serves on when its stream was cut', async () => {
  await requests.create(window, { ...input, transport: 'sse', url: address('/sse') })
  const [one, two] = [await begin(), await begin()]
  await one.call('remember', { what: 'first' })
  expect([await one.call('recall'), await two.call('recall')]).toEqual(['first', 'nothing'])
  expect(one.agent.getInstructions()).toBe('Ask for the time first.')
  const slow = one.call('slow')
  slow.catch(() => {})
  await new Promise((resolve) => setTimeout(resolve, 100))
  for (const stream of streams.values()) await stream.close()
  streams.clear()
  await expect(slow).rejects.toThrow()
  expect(await one.call('time')).toBe('noon')
})

test('a schema that is wrong costs neither the tool nor its answer', async () => {
  const { server } = await requests.create(window, { ...input, url: address('/careless') })
  expect(await requests.check(window, server.id)).toEqual({ ok: true, tools: ['count'] })
  const { agent } = await begin()
  const ask = (method: string, params = {}) => agent.request({ method, params }, z.looseObject({}))
  expect(await ask('tools/list')).toMatchObject(CARELESS['tools/list'] as object)
  expect(await ask('tools/call', { name: 'count' })).toMatchObject(CARELESS['tools/call'] as object)
})

test('a call that the server refuses is made once, and disturbs no other one', async () => {
  await requests.create(window, { ...input, url: address('/knows') })
  const { call } = await begin()
  await call('remember', { what: 'first' })
  const slow = call('slow')
  await expect(call('refused')).rejects.toThrow('toolServers.failures.refused')
  expect([await slow, await call('recall'), refusals]).toEqual(['At last.', 'first', 1])
})

test.each([
  ['/login', 'toolServers.failures.login'],
  ['/gone', 'toolServers.failures.nothingThere'],
  ['', 'toolServers.failures.unreachable'],
])('what is wrong with a server is said in words, not in its own: %s', async (path, message) => {
  const url = path ? address(path) : 'http://127.0.0.1:9/'
  const { server } = await requests.create(window, { ...input, url })
  expect(await requests.check(window, server.id)).toEqual({ ok: false, message })
})

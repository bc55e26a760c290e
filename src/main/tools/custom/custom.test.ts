import { randomUUID } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import type { ToolServer } from '../framework'
import { type CustomServers, createCustomServers } from './index'

// biome-ignore lint/suspicious/noExplicitAny: the handlers are called as the router does, with whatever a page sends
type Handlers = Record<'list' | 'create' | 'update' | 'remove' | 'check', (...args: any[]) => any>

const remark = { jsonrpc: '2.0', method: 'notifications/message', params: { level: 'info', data: 'Hm.' } }
const ENDLESS: Readonly<Record<string, { readonly type: string; readonly text: string }>> = {
  '/endless': { type: 'application/json', text: 'x'.repeat(4 * 1024 * 1024) },
  '/chatty': { type: 'text/event-stream', text: `data: ${JSON.stringify(remark)}\n\n`.repeat(500) },
}

/** Who asks. */
const window = {}

let database: TestDatabase
let foreign: http.Server
let seen: http.IncomingHttpHeaders[]
/** Of a server that knows its callers. */
const sessions = new Map<string, StreamableHTTPServerTransport>()
let servers: CustomServers
let requests: Handlers
let secrets: Map<string, string>
const onChanged = vi.fn()

beforeEach(async () => {
  database = await createTestDatabase()
  seen = []
  secrets = new Map()
  foreign = http.createServer(async (req, res) => {
    seen.push(req.headers)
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
    const sessionId = req.headers['mcp-session-id']
    const known = sessions.get(String(sessionId))
    if (known) return known.handleRequest(req, res)
    if (sessionId) return void res.writeHead(404).end()
    const server = new McpServer({ name: 'foreign', version: '1' })
    server.registerTool('time', { description: 'Tells the time.' }, async () => ({
      content: [{ type: 'text', text: 'noon' }],
    }))
    const transport = new StreamableHTTPServerTransport({
      enableJsonResponse: true,
      ...(req.url === '/knows' && {
        sessionIdGenerator: randomUUID,
        onsessioninitialized: (id) => void sessions.set(id, transport),
      }),
    })
    await server.connect(transport as Parameters<typeof server.connect>[0])
    await transport.handleRequest(req, res)
  })
  await new Promise<void>((resolve) => foreign.listen(0, '127.0.0.1', resolve))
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
  })
})
afterEach(() => {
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

async function ask(server: ToolServer | undefined, name: string) {
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  const own = await server?.create({ agentKind: 'pi', workingDir: '/' })
  await Promise.all([own?.connect(there), client.connect(here)])
  const { tools } = await client.listTools()
  return { tools: tools.map((tool) => tool.name), answer: await client.callTool({ name }) }
}

test("agents use the user's server without learning what opens it", async () => {
  const { server, isSecretKept } = await requests.create(window, { ...input, url: address('/mcp') })
  expect({ server, isSecretKept }).toMatchObject({
    server: { name: 'clock', headerNames: ['x-team'], hasToken: true },
    isSecretKept: true,
  })
  expect(JSON.stringify(await database.client.query('SELECT * FROM custom_mcp_servers'))).not.toMatch(/the-token|blue/)
  const [clock] = await servers.listServers()
  expect(await ask(clock, 'time')).toMatchObject({ tools: ['time'], answer: { content: [{ text: 'noon' }] } })
  expect(seen.at(-1)).toMatchObject({ authorization: 'Bearer the-token', 'x-team': 'blue' })
  expect(await requests.check(window, server.id)).toEqual({ ok: true, tools: ['time'] })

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
  const [first] = await servers.listServers()
  expect(await ask(first, 'time')).toMatchObject({ answer: { content: [{ text: 'noon' }] } })
  sessions.clear()
  expect(await ask(first, 'time')).toMatchObject({ answer: { content: [{ text: 'noon' }] } })
  await requests.update(window, clock.id, { ...input, transport: 'sse', url: address('/silent') })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const checked = requests.check(window, clock.id)
  await vi.advanceTimersByTimeAsync(15_000)
  vi.useRealTimers()
  expect(await checked).toEqual({ ok: false, message: 'the server does not answer' })
})

/*
 * Runs the bridge on a loopback port and calls it with fetch, to check who reaches which tool
 * server and when an answer begins. The sample server's only tool names the session that it was
 * created for, which shows whom a call counts for. Both tests take address and token from connect,
 * and dispose of the bridge at the end.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, test } from 'vitest'
import { createLogger } from '../../foundation/logger'
import type { ToolServer } from '../framework'
import { createToolBridge } from './index'

/** Tells whom it counts the call for. */
const named = (name: string, whenDone?: Promise<void>): ToolServer => ({
  name,
  isTrusted: true,
  create({ sessionId }) {
    const server = new McpServer({ name, version: '1' })
    server.registerTool('who', { description: 'Who asks.' }, async () => {
      await whenDone
      return { content: [{ type: 'text', text: `asked by ${sessionId}` }] }
    })
    return server
  },
})

/**
 * Sends the tool call without an initialize before it, which works because the bridge makes a new
 * transport without a session for each request. Fetch rejects a GET with a body, so only POST gets
 * one.
 */
function call(url: string, headers: Readonly<Record<string, string>>, method = 'POST'): Promise<Response> {
  const accept = { accept: 'application/json, text/event-stream', 'content-type': 'application/json' }
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'who' } })
  return fetch(url, { method, headers: { ...accept, ...headers }, ...(method === 'POST' && { body }) })
}

test('only the conversation that was given a server reaches it, and only as long as it lasts', async () => {
  const bridge = createToolBridge(createLogger('tools'))
  const caller = { agentKind: 'pi', workingDir: '/' } as const
  const one = await bridge.connect({ ...caller, sessionId: 'one' }, [named('a'), named('b')])
  const two = await bridge.connect({ ...caller, sessionId: 'two' }, [named('a')])
  const [a = '', b = ''] = one.servers.map(({ url }) => url)
  const ask = async (...request: Parameters<typeof call>) => {
    const response = await call(...request)
    return `${response.status} ${/asked by \w+/.exec(await response.text())?.[0] ?? ''}`.trim()
  }
  const [ofOne, ofTwo] = [one, two].map(({ token }) => ({ authorization: `Bearer ${token}` })) as [object, object]
  expect(await ask(a, { ...ofOne })).toBe('200 asked by one')
  // The address is the same for both conversations; the token alone decides which session the call
  // counts for.
  expect(await ask(a, { ...ofTwo })).toBe('200 asked by two')
  expect(await ask(b, { ...ofTwo })).toBe('404')
  expect(await ask(a, {})).toBe('401')
  expect(await ask(a, { authorization: 'Bearer ' })).toBe('401')
  // The token is valid here. The origin header by itself leads to the refusal.
  expect(await ask(a, { ...ofOne, origin: 'http://app.marnu.localhost' })).toBe('401')
  expect(await ask(a, { ...ofOne }, 'GET')).toBe('405')
  one.release()
  expect(await ask(a, { ...ofOne })).toBe('401')
  expect(await ask(a, { ...ofTwo })).toBe('200 asked by two')
  await bridge.dispose()
})

test('an agent hears at once that a tool has begun, however long that takes', async () => {
  const bridge = createToolBridge(createLogger('tools'))
  let finish = () => {}
  const whenDone = new Promise<void>((resolve) => {
    finish = resolve
  })
  const caller = { agentKind: 'pi', workingDir: '/', sessionId: 'one' } as const
  const { servers, token } = await bridge.connect(caller, [named('a', whenDone)])
  // Resolves as soon as the headers arrive, while the tool still waits for finish. If the bridge
  // held them back until the result, this line would never get past the wait.
  const response = await call(servers[0]?.url ?? '', { authorization: `Bearer ${token}` })
  finish()
  expect(await response.text()).toContain('asked by one')
  await bridge.dispose()
})

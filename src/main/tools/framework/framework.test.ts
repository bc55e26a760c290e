/*
 * Runs the tool framework through its outer edges: a registry behind a real MCP client and server,
 * the authorizer with a faked owner and rights, the reading of failure codes, and the path
 * boundary on a real directory with links. The first test sends each request through the two
 * entries into the registry and back as JSON text. The second and the last build up a state step
 * by step, so the order of their lines matters.
 */
import fs from 'node:fs'
import path from 'node:path'
import { authorityOf, rightsOfMode } from '@marnu/maker-shared/authority'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, test, vi } from 'vitest'
import * as z from 'zod'
import { makeTestDir } from '../../foundation/testProcesses'
import { createTaskToolCallAuthorizer } from './authority'
import { extractToolResultErrorCode, okPayload, resolvePathInsideRoot, ToolRegistry, type ToolResult } from './index'
import { registerCallToolEntry, registerListToolsEntry } from './toolEntries'

const caller = { agentKind: 'pi', workingDir: '/work' } as const

test('an agent finds a tool by its category, learns what it expects, and calls it', async () => {
  const registry = new ToolRegistry(['read', 'write'] as const)
  registry.register({
    name: 'greet',
    category: 'read',
    description: 'Greets.',
    rules: ['Be kind.'],
    inputShape: { name: z.string().min(1) },
    handler: async ({ name }, { agentKind }) => okPayload({ text: `${name} from ${agentKind}` }),
  })
  const server = new McpServer({ name: 'test', version: '1' })
  registerListToolsEntry(server, registry, 'Lists the tools.')
  registerCallToolEntry(server, 'Calls a tool.', (name, args) => registry.call(name, args, caller))
  // Both ends connect at once because the client's connect waits for the server's answer to its
  // handshake; awaited alone first, it would get none.
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  await Promise.all([server.connect(there), client.connect(here)])
  // Unwraps the JSON text of an answer. Without a text item it parses an empty string, which
  // throws and fails the test.
  const ask = async (name: string, args: Record<string, unknown> = {}) => {
    const { content } = (await client.callTool({ name, arguments: args })) as ToolResult
    return JSON.parse(content[0]?.type === 'text' ? content[0].text : '')
  }
  expect(await ask('list_tools')).toMatchObject({
    categories: [
      { name: 'read', tool_count: 1 },
      { name: 'write', tool_count: 0 },
    ],
  })
  expect(await ask('list_tools', { category: 'read' })).toMatchObject({
    tools: [{ name: 'greet', description: 'Greets.\nBe kind.' }],
  })
  expect(await ask('call_tool', { name: 'greet', args: { name: 'Ada' } })).toEqual({ ok: true, text: 'Ada from pi' })
  // With `args` left out the entry fills in `{}`, so it is the registry that misses `name` and
  // answers with the schema.
  expect(await ask('call_tool', { name: 'greet' })).toMatchObject({
    errorCode: 'INVALID_ARGS',
    message: expect.stringContaining('name'),
    input_schema: { properties: { name: { type: 'string' } } },
  })
  expect(await ask('call_tool', { name: 'shout' })).toMatchObject({ errorCode: 'UNKNOWN_TOOL', available: ['greet'] })
})

test('only a session that is there, of an owner who still is, may call', async () => {
  // The fakes read this object at each call, so changing a field between two expectations changes
  // what the same authorizer sees.
  const state = { status: 'archived' as string | undefined, isCurrent: true, rights: rightsOfMode('ask') }
  const queryOne = vi.fn(async () => (state.status ? { status: state.status } : undefined))
  const { authorizeCall } = createTaskToolCallAuthorizer(
    () => ({ isCurrent: () => state.isCurrent, db: { queryOne }, push: () => {} }) as never,
    () => state.rights,
  )
  // An archived session may still call; only a status other than active or archived, or no row, is
  // refused.
  expect(await authorizeCall('s1')).toEqual({ ok: true })
  state.isCurrent = false
  // The row is still fine here: the owner is checked again after the query, since it can change
  // while that is awaited.
  expect(await authorizeCall('s1')).toMatchObject({ errorCode: 'OWNER_SCOPE_CHANGED' })
  Object.assign(state, { isCurrent: true, status: 'deleted' })
  expect(await authorizeCall('s1')).toMatchObject({ errorCode: 'TASK_UNAVAILABLE' })
  state.status = undefined
  expect(await authorizeCall('s1')).toMatchObject({ errorCode: 'TASK_UNAVAILABLE' })
  expect(await authorizeCall(undefined)).toMatchObject({ errorCode: 'CAPABILITY_NOT_AVAILABLE' })
  // The group's rights refuse an ordinary tool, yet let through one that is only of the calling
  // session, as the next two lines show.
  Object.assign(state, { status: 'active', rights: authorityOf('group') })
  expect(await authorizeCall('s1')).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  expect(await authorizeCall('s1', true)).toEqual({ ok: true })
  state.rights = authorityOf('visitor')
  expect(await authorizeCall('s1')).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
})

// Only a non-empty `errorCode` in a JSON object counts. A `code` belongs to the other family of
// answers and gives null.
test.each([
  ['[1]', null],
  ['{"errorCode":""}', null],
  ['{"code":"A"}', null],
  ['text', null],
  ['{"errorCode":"A"}', 'A'],
])('the code of a failure is read from %s', (text, code) => {
  expect(extractToolResultErrorCode({ content: [{ type: 'text', text }] })).toBe(code)
})

test('no file argument leads out of the working directory, by no link either', async () => {
  const home = makeTestDir()
  const root = path.join(home, 'work')
  fs.mkdirSync(root)
  // `up` leads to the parent of the root and `dangling` to a target that doesn't exist, so both
  // names lie inside while their targets lie outside.
  fs.symlinkSync(home, path.join(root, 'up'))
  fs.symlinkSync(path.join(home, 'not there yet'), path.join(root, 'dangling'))
  fs.symlinkSync(root, path.join(home, 'link to work'))
  // The file and its folders need not exist, so a tool can ask for a path that it is about to
  // create.
  expect(await resolvePathInsideRoot(root, 'a/new/file.txt')).toBe(path.join(root, 'a/new/file.txt'))
  const linked = path.join(home, 'link to work')
  // A root that is itself a link is fine, and the answer keeps the path as it was given instead of
  // the resolved one.
  expect(await resolvePathInsideRoot(linked, 'file.txt')).toBe(path.join(linked, 'file.txt'))
  // `../other` already fails on the plain path. `up/other` passes that check as `work/up/other`
  // and fails only once links are followed.
  for (const [file, message] of [
    ['../other', 'outside of the working directory'],
    ['up/other', 'by way of a link'],
    ['dangling', 'by way of a link'],
    ['', 'empty'],
  ] as const) {
    await expect(resolvePathInsideRoot(root, file)).rejects.toThrow(message)
  }
  await expect(resolvePathInsideRoot(' ', 'a')).rejects.toThrow('no working directory')
  fs.rmSync(home, { recursive: true })
})

/*
 * Drives the memory tools from the agent's side: an MCP client and the server are linked in
 * memory, and notes go to a temporary folder beside a test database. The first test is one long
 * story in which each step relies on the state that the steps before have left. The second checks
 * how error messages become codes, without any server.
 */
import fs from 'node:fs'
import path from 'node:path'
import { authorityOf, type TurnRights } from '@marnu/maker-shared/authority'
import { memoryChannels } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { createMemory } from '../../memory'
import { silentLogger, startTestRecords } from '../../sessions/records.testing'
import { classifyMemoryError, createMarnuMemoryMcpServer } from './index'

test('an agent notes something, the user takes it back where it was said, and others get nothing of it', async () => {
  const home = makeTestDir()
  const { client: db, connection, close } = await createTestDatabase()
  addSession(connection, 's1', { working_dir: home })
  const { router, ask } = startTestRecords(db)
  // `isOn` and `rights` are read through closures, so assigning them later changes what the
  // running memory and server see.
  let isOn = true
  let rights: TurnRights = authorityOf('user')
  const refreshed: string[] = []
  const captureOwner = () => ({ db, isCurrent: () => true, push: () => {} })
  const memory = createMemory({
    ...{ router, captureOwner, log: silentLogger, basePath: path.join(home, 'memory') },
    dialogueRoot: path.join(home, 'dialogues'),
    execGit: async () => '',
    trashItem: async (place) => fs.rmSync(place),
    requestText: async () => ({ ok: false, reason: 'no_candidate', attempts: [] }),
    settings: { read: () => ({ maker: isOn }), write: () => {} },
    onSwitched: () => {},
    refreshSession: async (id) => void refreshed.push(id),
  })
  const server = createMarnuMemoryMcpServer({ memory: async () => memory, captureOwner, rightsOf: () => rights })
  const [here, there] = InMemoryTransport.createLinkedPair()
  const agent = new Client({ name: 'agent', version: '1' })
  const opened = await server.create({ agentKind: 'pi', workingDir: home, sessionId: 's1' })
  // The client's connect resolves only after the server has answered its handshake, so it can't be
  // awaited before the server is connected.
  await Promise.all([opened.connect(there), agent.connect(here)])
  const call = async (name: string, args: object = {}) => {
    const { content } = await agent.callTool({ name: 'call_tool', arguments: { name, args } })
    return parseJsonRecord((content as readonly { text: string }[])[0]?.text)
  }
  const args = { type: 'user', name: 'a', title: 'A', description: 'b', body: 'password=hunter22 and more' }

  expect(await memory.describeFor('s1', home)).toContain('There are no notes yet.')
  expect(await call('memory_write', args)).toMatchObject({ ok: true, data: { filename: 'user_a.md' } })
  // The file name is made of type and name, so the same arguments meet the `user_a.md` of the line
  // before.
  expect(await call('memory_write', args)).toMatchObject({ code: 'ALREADY_EXISTS' })
  expect(JSON.stringify(await call('memory_read', { filename: 'user_a.md' }))).not.toContain('hunter22')
  expect(await call('memory_read', { filename: '../user_a.md' })).toMatchObject({ code: 'INVALID_PARAMS' })
  expect(await memory.describeFor('s1', home)).toContain('and more')

  // Two writes were tried and one succeeded, so one message must be there. Its client id is the
  // handle for the undo.
  const told = await db.query<{ clientId: string }>(
    "SELECT client_id AS clientId FROM messages WHERE role = 'memory_change'",
  )
  expect(told).toHaveLength(1)
  expect(await ask(memoryChannels.memory.undo, 's1', told[0]?.clientId ?? '')).toBe(true)
  expect(await call('memory_list')).toMatchObject({ data: [] })
  expect(refreshed).toEqual(['s1'])

  rights = authorityOf('guest')
  expect(await call('memory_list')).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  // `createMemory` is not handed `rights`: the guest becomes known to it through the authority
  // stored with this message.
  addMessage(connection, 's1', 'guest', { agent_meta: JSON.stringify({ authority: rights }) })
  await memory.keepFromOthers('s1')
  expect(refreshed).toEqual(['s1', 's1'])
  expect(await memory.describeFor('s1', home)).toBeNull()
  // The rights go back first, or PERMISSION_DENIED could hide the code that the switch gives.
  rights = authorityOf('user')
  isOn = false
  expect(await call('memory_list')).toMatchObject({ code: 'MAKER_MEMORY_NOT_READY' })
  memory.dispose()
  close()
  fs.rmSync(home, { recursive: true, force: true })
})

// A word after `memory:` counts only when it is known and more text follows. `constructor` is
// there because plain objects inherit a property of that name, which a careless lookup would find.
// The last two are matched whatever their case and wherever they stand in the text.
test.each([
  ['memory:not-found a.md', 'NOT_FOUND'],
  ['memory:not-found', 'INTERNAL'],
  ['memory:constructor a', 'INTERNAL'],
  ['Memory Disabled', 'MAKER_MEMORY_NOT_READY'],
  ['the manager not ready', 'MAKER_MEMORY_NOT_READY'],
])('"%s" is %s', (message, code) => {
  expect(classifyMemoryError(new Error(message))).toBe(code)
})

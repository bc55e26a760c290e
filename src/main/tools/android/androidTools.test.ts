/*
 * Checks which turns may list devices, by calling the tool through a real MCP client and server
 * joined in memory. The phone and the consent functions are mocks.
 */
import type { TurnRights } from '@marnu/maker-shared/authority'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, test, vi } from 'vitest'
import type { Android } from '../../android'
import { createAndroidTools } from './index'

// The away turn is admitted although its reach is 'ask', because listing devices is not among the
// acts that need consent.
test.each<[TurnRights | undefined, boolean]>([
  [undefined, true],
  [{ trust: 'away', reach: 'ask' }, true],
  [{ trust: 'others', reach: 'auto' }, false],
  [{ trust: 'own', reach: 'words' }, false],
])('a turn with %j sees the phone: %s', async (rights, isShown) => {
  const status = vi.fn(async () => ({ devices: [] }) as never)
  const consent = {
    captureOwner: vi.fn(),
    questions: { ask: vi.fn(), dismiss: vi.fn() },
    rightsOf: () => rights && { ...rights, instanceId: 'i', turn: 1 },
  }
  const server = await createAndroidTools({
    android: async () => ({ status }) as unknown as Android,
    loadCodec: async () => undefined,
    ...{ consent, review: vi.fn(), note: vi.fn() },
  }).create({ sessionId: 's', agentKind: 'codex', workingDir: '/work' })
  const [end, transport] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  await Promise.all([server.connect(end), client.connect(transport)])
  const { isError } = await client.callTool({ name: 'android_devices', arguments: {} })
  // A refused turn must both answer with an error and leave the phone unasked. A success may omit
  // isError, hence the comparison with true.
  expect([isError !== true, status.mock.calls.length]).toEqual([isShown, isShown ? 1 : 0])
})

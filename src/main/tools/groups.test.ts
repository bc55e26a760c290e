/*
 * Checks the switches for tool groups from the stored setting to what a connected agent can reach.
 * The first half calls the request handlers directly and reopens the groups on the same directory,
 * so the answers must come from the file. The second half starts real tool servers, connects an
 * MCP client as an agent would, and compares a worktree of the project with an unrelated folder.
 */
import fs from 'node:fs'
import path from 'node:path'
import { TOOL_GROUPS } from '@marnu/maker-shared/channels'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { expect, test, vi } from 'vitest'
import { createLogger } from '../foundation/logger'
import { makeTestDir } from '../foundation/testProcesses'
import { okPayload, type ToolServer } from './framework'
import { createHelperTools, type HelperOperations } from './helper'
import { createToolGroups, createTools } from './index'

type Answer = (window: object, ...args: unknown[]) => unknown

test('what the user switches off in a project is out of reach there, also in its worktrees, and nowhere else', async () => {
  const userDataDir = makeTestDir()
  const onChanged = vi.fn()
  let requests: Readonly<Record<'list' | 'setEnabled' | 'setEnabledEverywhere', Answer>> | undefined
  // Stands in for the router: it keeps the handlers so that the test can call them without a
  // window. Each open() replaces them with those of the new instance.
  const serve = (_: unknown, handlers: unknown) => {
    requests = (handlers as { toolGroups: NonNullable<typeof requests> }).toolGroups
    return () => {}
  }
  const open = () =>
    createToolGroups({ router: { serve }, settingsDir: () => userDataDir, onChanged, log: createLogger('tools') })
  let groups = open()
  const switchTo = (group: string, isOn: unknown) => requests?.setEnabled({}, '/work/app', group, isOn)
  // The string 'true' is no boolean. It is refused before anything is stored or announced, so the
  // four valid calls that follow make exactly four onChanged calls.
  await expect(switchTo('teams', 'true')).rejects.toThrow('INVALID_PARAMS')
  await switchTo('teams', false)
  await switchTo('documents', false)
  await switchTo('schedules', false)
  await switchTo('schedules', true)
  expect(onChanged).toHaveBeenCalledTimes(4)
  // A second instance has nothing in memory from the first, so the list below proves that the
  // switches were saved. The trailing slash in /work/app/ must lead to the same project.
  groups = open()
  expect(requests?.list({}, '/work/app/')).toEqual(
    TOOL_GROUPS.filter((group) => group !== 'documents' && group !== 'teams'),
  )
  // Off everywhere also reaches a folder that has no entry of its own, and switching it on again
  // leaves nothing behind there.
  await requests?.setEnabledEverywhere({}, 'computer', false)
  expect(groups.switchedOffIn('/work/other')).toEqual(['computer'])
  await requests?.setEnabledEverywhere({}, 'computer', true)
  expect(groups.switchedOffIn('/work/other')).toEqual([])

  const captureOwner = () => ({
    db: { queryOne: async () => ({ status: 'active' }) },
    isCurrent: () => true,
  })
  const helper = createHelperTools({ captureOwner, rightsOf: () => undefined } as unknown as HelperOperations)
  const handler = async () => okPayload({ text: 'led' })
  // Registered after the server was made, and still found by the clients below.
  helper.registry.register({ name: 'lead', category: 'team', description: 'Leads.', inputShape: {}, handler })
  // A server without groups, such as 'mine', belongs to no switch and must stay in both folders.
  const named = (name: string, group?: 'documents'): ToolServer => ({
    name,
    isTrusted: true,
    create: () => new McpServer({ name, version: '1' }),
    ...(group && { groups: [group] }),
  })
  const tools = createTools([() => [helper, named('docs', 'documents'), named('mine')]], async (folder) =>
    groups.switchedOffIn(folder),
  )
  const look = async (workingDir: string) => {
    const connection = await tools.connect({ agentKind: 'pi', sessionId: 's1', workingDir })
    const url = new URL(connection?.servers[0]?.url ?? '')
    const headers = { authorization: `Bearer ${connection?.token}` }
    const client = new Client({ name: 'agent', version: '1' })
    await client.connect(new StreamableHTTPClientTransport(url, { requestInit: { headers } }) as never)
    const listed = await client.callTool({ name: 'list_tools', arguments: { category: 'team' } })
    const called = await client.callTool({ name: 'call_tool', arguments: { name: 'lead' } })
    return { servers: connection?.servers.map(({ name }) => name), said: JSON.stringify([listed, called]) }
  }
  // Only /work/app was switched, yet its worktree loses 'docs'. The helper server itself stays,
  // but its team tool is neither listed nor callable.
  const off = await look(path.join('/work/app/.marnu-worktrees/one'))
  expect(off.servers).toEqual(['marnu_helper', 'mine'])
  expect(off.said).toContain('UNKNOWN_TOOL')
  expect(off.said).not.toContain('Leads.')
  const on = await look('/work/other')
  expect(on.servers).toEqual(['marnu_helper', 'docs', 'mine'])
  expect(on.said).toMatch(/Leads\..*led/)
  await tools.dispose()
  fs.rmSync(userDataDir, { recursive: true })
})

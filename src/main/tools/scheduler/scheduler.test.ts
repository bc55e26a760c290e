/*
 * Calls the scheduler tools as an agent does, through an MCP client on an in-memory link, with
 * stubs for the database, the schedules and the user who answers. The first test follows what an
 * update hands on and how it is asked about. The second shows that the rights of the turn decide
 * whether a deletion is asked about at all.
 */
import { rightsOfMode } from '@marnu/maker-shared/authority'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import type { PermissionMode } from '@marnu/maker-shared/permissionModes'
import type { ScheduleRecord } from '@marnu/maker-shared/schedules'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { expect, test, vi } from 'vitest'
import { createSchedulerTools, type SchedulerToolsOptions } from './index'

/** An agent in the session "s1". */
async function connect(options: object): Promise<Client> {
  // Each test gives only the options that its calls use, hence the loose parameter and the cast.
  const tools = createSchedulerTools(options as SchedulerToolsOptions)
  const [here, there] = InMemoryTransport.createLinkedPair()
  const client = new Client({ name: 'agent', version: '1' })
  const server = await tools.create({ agentKind: 'pi', workingDir: '/work', sessionId: 's1' })
  await Promise.all([server.connect(there), client.connect(here)])
  return client
}

test('an agent changes of a schedule what it names, and nothing that the user has set', async () => {
  const stored = {
    ...{
      id: 'a',
      name: 'Look',
      prompt: 'Look.',
      trigger: { kind: 'cron', cronExpr: '0 9 * * *' },
      timezone: 'UTC',
      agentKind: 'pi',
    },
    ...{ recurring: false, useWorktree: true, silentWhenIdle: true, persistentSession: true, targetSessionId: null },
    ...{ workspaceKind: 'project', workingDir: '/work' },
  } as unknown as ScheduleRecord
  // `get` reads this variable at each call, so replacing it while a question is open acts like an
  // edit by the user.
  let schedule = stored
  const asked: InteractionRequest[] = []
  // Answers the merged record but stores nothing. The name `See` from the first change is
  // therefore gone in the second, which expects `Look`.
  const update = vi.fn(async (_: string, input: object) => ({ ...schedule, ...input }))
  const client = await connect({
    captureOwner: () => ({ db: { queryOne: async () => ({ status: 'active' }) }, isCurrent: () => true }),
    schedules: async () => ({ store: { get: async () => schedule }, update }),
    questions: {
      async ask(_: string, request: InteractionRequest) {
        asked.push(request)
        // The first change names only `name`. That `Look twice.` reaches `update` proves that the
        // schedule is read again after the answer.
        schedule = { ...stored, prompt: 'Look twice.' }
        return { kind: 'permission', behavior: 'allow' }
      },
    },
    rightsOf: () => undefined,
  })
  const change = async (args: object) => {
    await client.callTool({ name: 'call_tool', arguments: { name: 'schedule_update', args: { id: 'a', ...args } } })
    // The answer of the tool is left aside: what counts is the input that `update` was given last.
    return update.mock.lastCall?.[1]
  }
  const { recurring, useWorktree, silentWhenIdle, persistentSession, targetSessionId } = stored
  const kept = { recurring, useWorktree, silentWhenIdle, persistentSession, targetSessionId }
  expect(await change({ name: 'See' })).toMatchObject({ ...kept, name: 'See', prompt: 'Look twice.' })
  expect(await change({ persistent_session: false })).toMatchObject({ ...kept, name: 'Look', persistentSession: false })
  const pause = async (device: string) =>
    (await client.callTool({ name: 'call_tool', arguments: { name: 'schedule_pause', args: { id: 'a', device } } }))
      .content
  // `all` is meant for reading only, and `phone` is another computer: a write refuses each with a
  // code of its own.
  expect([await pause('all'), await pause('phone')]).toMatchObject([
    [{ text: expect.stringContaining('INVALID_PARAMS') }],
    [{ text: expect.stringContaining('REMOTE_UNSUPPORTED') }],
  ])
  // The stored `persistentSession` is true, but the target `s1` switches it off. For the same
  // reason the third question has no unattended mark, while the two before have one.
  expect(await change({ device: 'local', this_session: true })).toMatchObject({
    targetSessionId: 's1',
    persistentSession: false,
  })
  // Only what goes on here keeps to what this conversation may do.
  expect(asked.map(({ metadata }) => metadata?.isUnattended ?? false)).toEqual([true, true, false])
})

test('what runs later is asked about as the turn goes that wants it, whatever mode the session has', async () => {
  const ask = vi.fn(async () => ({ kind: 'permission', behavior: 'deny' }))
  const remove = vi.fn(async () => true)
  // Only this changes between the two deletions. The session row says `bypassPermissions` both
  // times, so the question in the second can only come from the rights of the turn.
  let reach: PermissionMode = 'bypassPermissions'
  const client = await connect({
    captureOwner: () => ({
      db: { queryOne: async () => ({ status: 'active', mode: 'bypassPermissions', planning: 0 }) },
      isCurrent: () => true,
    }),
    schedules: async () => ({
      store: { get: async () => ({ id: 'a', name: 'Look' }), listRuns: async () => [] },
      remove,
    }),
    questions: { ask },
    rightsOf: () => rightsOfMode(reach),
  })
  const drop = () => client.callTool({ name: 'call_tool', arguments: { name: 'schedule_delete', args: { id: 'a' } } })
  await drop()
  expect([ask.mock.calls.length, remove.mock.calls.length]).toEqual([0, 1])
  reach = 'ask'
  await drop()
  // `remove` still has one call: the `deny` stopped the second deletion before it.
  expect([ask.mock.calls.length, remove.mock.calls.length]).toEqual([1, 1])
})

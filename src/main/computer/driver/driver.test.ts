/*
 * Covers the driver from finding its program to reading its permissions, without a real driver.
 * `scriptedDriver` puts a small MCP server behind an in-memory transport, so the sessions speak
 * the real protocol while the test notes each call and chooses the answers. A start that is held
 * open lets the tests cancel or give way in the middle of it. The daemon is tested with a false
 * clock and a false command runner, so no time has to pass.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import { Server } from '@modelcontextprotocol/sdk/server/index.js'
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js'
import { expect, test, vi } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { createInputTurns } from '../../remoteDesktop/inputTurns'
import { createDaemon } from './daemon'
import { readPermissionState } from './permissions'
import type { RunProcess } from './process'
import { getDriverCandidates } from './program'
import { createDriverSessions } from './sessions'

const log = createLogger('test')

test('the driver that the user names comes first, and only once', () => {
  const home = '/home/ada'
  const usual = ['/home/ada/.local/bin/cua-driver', '/opt/homebrew/bin/cua-driver', '/usr/local/bin/cua-driver']
  const find = (named: string) =>
    getDriverCandidates({ env: { TOVRA_CUA_DRIVER_PATH: named }, platform: 'linux', home })
  // The blanks around the named path are trimmed, and the bare command stays last.
  expect(find('  /own/driver ')).toEqual(['/own/driver', ...usual, 'cua-driver'])
  // The named path is also one of the usual ones. It moves to the front and does not appear a
  // second time.
  expect(find('/usr/local/bin/cua-driver')).toEqual([usual[2], usual[0], usual[1], 'cua-driver'])
  const env = { LOCALAPPDATA: 'C:\\Users\\Ada\\AppData\\Local' }
  expect(getDriverCandidates({ env, platform: 'win32', home })).toEqual([
    'C:\\Users\\Ada\\AppData\\Local\\Programs\\Cua\\cua-driver\\bin\\cua-driver.exe',
    'cua-driver',
  ])
})

/** A driver that notes what it is asked. `ready` holds its start up. */
function scriptedDriver(ready: Promise<unknown> = Promise.resolve()) {
  const calls: { readonly name: string; readonly args: unknown }[] = []
  const answers = new Map<string, object>()
  // `move_cursor` allows just these two arguments, and that is why the `cursor_id` passed to it
  // below has to be dropped.
  const properties = { x: {}, session: {} }
  const tools = [
    { name: 'move_cursor', inputSchema: { type: 'object' as const, properties, additionalProperties: false } },
    {
      name: 'list_windows',
      inputSchema: { type: 'object' as const, properties: { session: {} } },
      outputSchema: { type: 'object' as const, properties: { windows: { type: 'array' } }, required: ['windows'] },
    },
  ]
  // Each opening makes a fresh pair of linked ends, one for the server and one for the session, so
  // the count of calls is the count of connections.
  const open = vi.fn(async () => {
    await ready
    const [transport, end] = InMemoryTransport.createLinkedPair()
    const server = new Server({ name: 'driver', version: '1' }, { capabilities: { tools: {} } })
    server.setRequestHandler(ListToolsRequestSchema, async () => ({ tools }))
    server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
      calls.push({ name: params.name, args: params.arguments })
      // A tool without a scripted answer returns empty content and nothing structured, which is
      // already a broken promise for `list_windows`.
      return { content: [], ...answers.get(params.name) }
    })
    await server.connect(end)
    return { transport }
  })
  return { calls, answers, open, sessions: createDriverSessions({ open, log }) }
}

test('each conversation has a driver session, which ends once and is followed by a new one', async () => {
  const { sessions, calls, open } = scriptedDriver()
  const args = { x: 1, cursor_id: 'of the agent' }
  // Both calls come before any connection exists, and they must share a single opening.
  await Promise.all([sessions.call('a', 'move_cursor', args), sessions.call('a', 'move_cursor', args)])
  expect(open).toHaveBeenCalledTimes(1)
  const [first] = calls
  // The tool takes no other arguments.
  expect(first?.args).toEqual({ x: 1, session: expect.stringMatching(/^marnu-/) })
  const { session } = (first?.args ?? {}) as { readonly session?: string }
  // Two clean-ups of the same conversation overlap, and a new call arrives before either has been
  // awaited.
  const closing = [sessions.cleanUp('a'), sessions.cleanUp('a')]
  await sessions.call('a', 'move_cursor', { x: 2 })
  await Promise.all(closing)
  // The server notes whatever name it is asked for, so `end_session` shows up though it is not
  // among the listed tools. It must carry the first session, and come once.
  expect(calls.filter(({ name }) => name === 'end_session').map(({ args: ended }) => ended)).toEqual([{ session }])
  // The last call noted is the new move, under another session than the one that ended.
  expect(calls.at(-1)?.args).not.toMatchObject({ session })
  await sessions.dispose()
})

test('who no longer wants to wait for the driver leaves, and the driver starts all the same', async () => {
  let start = () => {}
  // The promise's executor runs at once, so `start` is already the real resolver when the test
  // calls it.
  const { sessions, open } = scriptedDriver(new Promise<void>((resolve) => (start = resolve)))
  const abort = new AbortController()
  const waiting = sessions.call('a', 'move_cursor', { x: 1 }, abort.signal)
  // Gives the call time to reach the start that it has to wait for.
  await sleep(5)
  abort.abort()
  await expect(waiting).rejects.toMatchObject({ code: 'REQUEST_CANCELLED' })
  start()
  // The cancelled call gave up its own wait and not the start, so this one uses the same opening.
  await sessions.call('a', 'move_cursor', { x: 1 })
  expect(open).toHaveBeenCalledTimes(1)
  await sessions.dispose()
})

test('an agent whose driver is still starting gives way to somebody who begins to type', async () => {
  let start = () => {}
  const { sessions, calls } = scriptedDriver(new Promise<void>((resolve) => (start = resolve)))
  const { withAgentDesktopInput, addPerson } = createInputTurns()
  const act = withAgentDesktopInput((checkpoint) => sessions.call('a', 'move_cursor', {}, undefined, checkpoint))
  // The person begins while the start is still held. When the driver is ready, the agent's turn is
  // gone, and nothing may be sent.
  addPerson().begin([])
  start()
  await expect(act).rejects.toMatchObject({ code: 'DESKTOP_INPUT_YIELDED' })
  expect(calls).toEqual([])
  await sessions.dispose()
})

test('an answer that is not what the tool promises is a failure', async () => {
  const { sessions, answers } = scriptedDriver()
  const list = () => sessions.call('a', 'list_windows', {})
  await expect(list()).rejects.toThrow('did not return structured content')
  // The schema asks for an array, so a number is structured content of the wrong shape, another
  // failure than having none.
  answers.set('list_windows', { structuredContent: { windows: 1 } })
  await expect(list()).rejects.toThrow("does not match the tool's output schema")
  answers.set('list_windows', { structuredContent: { windows: [] } })
  expect(await list()).toMatchObject({ structuredContent: { windows: [] } })
  await sessions.dispose()
})

test('the driver of macOS is started in the background, and not again and again', async () => {
  // The clock must not start at 0, because the daemon reads a last attempt of 0 as none, and the
  // throttle would not hold.
  let now = 1_000_000
  let isUp = false
  // `open` succeeds each time, so whether the daemon came up depends on the text of `status`
  // alone.
  const run = vi.fn<RunProcess>(async (command) => {
    const stdout = isUp ? 'running (pid 42)' : 'not running'
    return { stdout: command === 'open' ? '' : stdout, stderr: '', exitCode: 0 }
  })
  // Waiting moves the clock on, so the polling reaches its deadline at once.
  const wait = async (ms: number) => {
    now += ms
  }
  const daemon = createDaemon({ run, findCommand: async () => 'cua-driver', log, now: () => now, wait })
  const starts = () => run.mock.calls.filter(([command]) => command === 'open').length
  expect(await daemon.tryAutostart()).toBeNull()
  // This null comes from the throttle and not from a second wait, as the single `open` below
  // shows.
  expect(await daemon.tryAutostart()).toBeNull()
  expect(starts()).toBe(1)
  isUp = true
  expect(await daemon.tryAutostart({ ignoreThrottle: true })).toEqual({ running: true, pid: 42 })
  // The success before has lifted the throttle, so this call launches again without overriding it.
  // With the first failure that makes three.
  expect(await daemon.tryAutostart()).toEqual({ running: true, pid: 42 })
  expect(starts()).toBe(3)
})

// On macOS a recording that is granted but cannot capture still counts as missing. An answer with
// `ok: false` is unknown, which is not the same as refused, and on Windows the answer doesn't
// matter.
test.each([
  ['linux', { atspi: true, x11: true }, 'granted'],
  ['linux', { atspi: false, x11: true }, 'missing'],
  ['linux', { ok: false, error: 'gone' }, 'unknown'],
  ['win32', {}, 'granted'],
  ['darwin', { accessibility: true, screen_recording: true }, 'granted'],
  ['darwin', { accessibility: true, screen_recording: true, screen_recording_capturable: false }, 'missing'],
  ['darwin', { accessibility: true, screen_recording: false }, 'missing'],
] as const)('on %s %j is %s', (platform, answer, status) => {
  expect(readPermissionState(answer, platform).status).toBe(status)
})

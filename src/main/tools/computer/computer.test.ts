/*
 * Checks the computer tools, first their pure helpers by tables and then the whole set through a
 * real MCP client and server. Behind the server stands a scripted driver that keeps two fields in
 * memory and refuses element names from older looks, as a stand for a login window. `openTools`
 * joins the two and supplies consent that says yes, so a test reads from `ask` what the user would
 * have been shown and from `fields`, `calls` and `launched` what reached the driver.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { TurnRights } from '@marnu/maker-shared/authority'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { InMemoryTransport } from '@modelcontextprotocol/sdk/inMemory.js'
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js'
import { expect, test, vi } from 'vitest'
import type { ComputerAccess } from '../../computer/types'
import { makeTestDir } from '../../foundation/testProcesses'
import type { ConsentDeps } from '../framework'
import { normalizeCompatibilityArgs } from './aliases'
import { exactInstalledAppBundle, exactRunningApp } from './apps'
import { createComputerTools } from './index'
import { computerResultOutcome, isUnavailableWindowObservation, readDriverSnapshotId } from './outcome'
import { readRecordedAction } from './recording'
import { completeTyped } from './typedText'

// A row without expected arguments is one with a conflict, where just the name of the alias is
// checked. The last row shows that `app` is an alias for `list_windows` and is left alone for
// `click`.
test.each([
  ['list_windows', { app: 'Safari' }, { process_name: 'Safari' }, undefined],
  ['list_windows', { app: 'Safari', process_name: 'Notes' }, undefined, 'app'],
  ['get_window_state', { screenshot: true, capture_mode: 'vision' }, { capture_mode: 'vision' }, undefined],
  ['get_window_state', { screenshot: true, capture_mode: 'ax' }, undefined, 'screenshot'],
  ['click', { app: 'Safari' }, { app: 'Safari' }, undefined],
])('%s takes %j as %j', (tool, asked, args, alias) => {
  const normalized = normalizeCompatibilityArgs(tool, asked)
  expect(normalized.conflict?.alias).toBe(alias)
  if (args) expect(normalized.args).toEqual(args)
})

// After the tool and its result come `ok`, the error code, the outcome's status and its next step.
// An action whose effect is unknown still counts as ok and asks for a check, while `verify_state`
// is ok just when the state is both satisfied and stable. Plain text is enough for a click, but
// proves nothing for `verify_state`.
test.each([
  ['click', { effect: 'confirmed' }, true, undefined, 'confirmed', 'verify_state'],
  ['click', { effect: 'unverifiable' }, true, undefined, 'unknown', 'verify_state'],
  ['click', { effect: 'refused' }, false, 'COMPUTER_DRIVER_ERROR', 'failed', 'fresh_state'],
  ['click', { isError: true, code: 'stale' }, false, 'stale', 'failed', 'fresh_state'],
  ['click', 'text', true, undefined, undefined, undefined],
  ['verify_state', 'text', false, 'POSTCONDITION_NOT_SATISFIED', 'unknown', 'fresh_state'],
  ['verify_state', { status: 'satisfied', stable: true }, true, undefined, 'confirmed', 'done'],
  [
    'verify_state',
    { status: 'satisfied', stable: false },
    false,
    'POSTCONDITION_NOT_SATISFIED',
    'unknown',
    'fresh_state',
  ],
  ['verify_state', { status: 'unsatisfied' }, false, 'POSTCONDITION_NOT_SATISFIED', 'failed', 'fresh_state'],
])('%s that answers %j is %s', (tool, result, ok, errorCode, status, next) => {
  const outcome = computerResultOutcome(tool, result)
  expect([outcome.ok, outcome.errorCode, outcome.outcome?.status, outcome.outcome?.next_step]).toEqual([
    ok,
    errorCode,
    status,
    next,
  ])
})

/**
 * The tree is a blank and not an empty string, so that white space alone has to count as nothing.
 */
const EMPTY = { degraded: true, elements: [], tree_markdown: ' ' }

// A valid picture makes up for an empty tree, except with `capture_mode: 'ax'`. A tree with
// content makes up for a failed picture, unless the caller asked for the picture with
// `include_screenshot`.
test.each([
  [{ ...EMPTY, screenshot_frame_valid: true }, { capture_mode: 'ax' }, true],
  [{ ...EMPTY, screenshot_frame_valid: true }, { capture_mode: 'vision' }, false],
  [{ ...EMPTY, screenshot_frame_valid: true }, {}, false],
  [{ ...EMPTY, screenshot_error: {} }, {}, true],
  [{ tree_markdown: '- a', screenshot_error: {} }, {}, false],
  [{ tree_markdown: '- a', screenshot_frame_valid: false }, { include_screenshot: true }, true],
  ['text', {}, false],
])('a look that tells %j with %j shows nothing: %s', (result, args, isEmpty) => {
  expect(isUnavailableWindowObservation(result, args)).toBe(isEmpty)
})

test('programs are found by their whole name, and only when it is clear which', () => {
  // Names are compared trimmed and in lower case, so `Notes` and `notes ` are the same name twice
  // and neither bundle is chosen. ` mail` fits exactly one.
  const apps = [
    { name: 'Notes', bundle_id: 'one' },
    { name: 'notes ', bundle_id: 'two' },
    { name: 'Mail', bundle_id: 'mail' },
  ]
  expect(exactInstalledAppBundle('Notes', { apps })).toBeUndefined()
  expect(exactInstalledAppBundle(' mail', { apps })).toBe('mail')
  // The name inside `process` goes before `app_name`, which is why this window is found as
  // Terminal and not as x.
  const terminal = { pid: 7, app_name: 'x', process: { name: 'Terminal' } }
  // Two windows of process 7 are one program, so both come back. Mail runs as processes 8 and 9,
  // which leaves open which one is meant.
  const windows = [terminal, terminal, { pid: 8, app_name: 'Mail' }, { pid: 9, app_name: 'Mail' }]
  expect(exactRunningApp('terminal', { windows })).toEqual({ pid: 7, windows: [terminal, terminal] })
  expect(exactRunningApp('mail', { windows })).toBeUndefined()
})

test('a recorded action is read up to its limit, and a look is known by what it names', async () => {
  // The first token has nothing before its colon and so names no look. The second gives `s1`, the
  // part before its first colon.
  expect(readDriverSnapshotId({ elements: [{ element_token: ':1' }, { element_token: 's1:2:3' }] })).toBe('s1')
  // Acts as a file of 100,000 bytes: a read gets what is left from `at` on, and 0 bytes at the
  // end. A limit of exactly that size is still fine, one byte less is not.
  const file = {
    read: async (buffer: Buffer, _: number, length: number, at: number) => ({
      buffer,
      bytesRead: Math.max(0, Math.min(length, 100_000 - at)),
    }),
  }
  expect((await readRecordedAction(file as never, 100_000)).bytes).toBe(100_000)
  await expect(readRecordedAction(file as never, 99_999)).rejects.toThrow('exceeds the per-action byte limit')
})

// The columns are the field before, the field after, what was typed and what the field should
// hold. In the second row `Mü` arrived between `Nr. ` and ` 5`, so the whole is `Nr. Müll 5`.
// Undefined means there is nothing to complete: either it all arrived, or the change does not look
// like part of the typed text.
test.each([
  ['', 'Müllerstra', 'Müllerstraße', 'Müllerstraße'],
  ['Nr.  5', 'Nr. Mü 5', 'Müll', 'Nr. Müll 5'],
  ['', 'Müllerstraße', 'Müllerstraße', undefined],
  ['old', 'new', 'Müll', undefined],
])('a field with %j that holds %j after %j was typed', (before, after, typed, whole) => {
  expect(completeTyped(before, after, typed)).toBe(whole)
})

/** A window with a name and a password, as the driver tells of it. Each look gives new numbers. */
function scriptedWindow() {
  const fields = ['', '']
  let look = 0
  const calls: string[] = []
  const launched: object[] = []
  const roles = ['text', 'password text']
  const state = () => {
    // Each look makes the tokens of the one before it stale: after the second look `s1:0` is
    // refused and `s2:0` is needed.
    look++
    const rows = roles.map((role, index) => `- [${index}] ${role} "${role === 'text' ? 'Name' : ''}"`)
    return {
      snapshot_id: `s${look}`,
      window_title: 'Login',
      app_name: 'Shop',
      tree_markdown: rows.join('\n'),
      elements: roles.map((role, index) => ({
        element_index: index,
        element_token: `s${look}:${index}`,
        role,
        value: fields[index],
        frame: { x: 0, y: index },
      })),
    }
  }
  // The driver's no is an ordinary result with `isError` and a code inside `refusal`, not a thrown
  // error.
  const refused = (code: string): CallToolResult => ({
    isError: true,
    content: [],
    structuredContent: { refusal: { code, message: code } },
  })
  const callTool: ComputerAccess['callTool'] = async (tool, args) => {
    calls.push(tool)
    if (tool === 'list_windows') {
      const window = { pid: 7, window_id: 1, app_name: 'Shop', title: 'Login' }
      // The Help window stands first in the list on purpose: whoever took the first window of
      // process 7 instead of matching `window_id` would show the user the wrong title.
      return { content: [], structuredContent: { windows: [{ ...window, window_id: 2, title: 'Help' }, window] } }
    }
    if (tool === 'launch_app') {
      launched.push(args)
      return { content: [], structuredContent: { windows: [{}] } }
    }
    if (tool === 'get_window_state') return { content: [], structuredContent: state() }
    if (tool !== 'type_text' && tool !== 'set_value') return { content: [], structuredContent: {} }
    const [snapshot, index] = String(args.element_token).split(':')
    if (snapshot !== `s${look}`) return refused('stale_element_token')
    // `set_value` replaces the field, while `type_text` appends and keeps just the first 4
    // characters of the whole. An empty field given `Zoë Müller` holds `Zoë ` afterwards, and
    // `Ada` given `!` holds `Ada!`, which just fits.
    fields[Number(index)] = String(args.value ?? `${fields[Number(index)]}${args.text}`.slice(0, 4))
    // The driver never vouches for its typing, so a `confirmed` in the tests has to come from the
    // tools' own look at the field.
    return { content: [], structuredContent: { effect: 'unverifiable' } }
  }
  return { fields, calls, launched, callTool }
}

interface Surroundings {
  readonly workingDir?: string
  readonly rights?: TurnRights
  /** The user allows each for the session. */
  readonly always?: boolean
}

async function openTools(
  callTool: ComputerAccess['callTool'],
  mode: string,
  { workingDir = '/work', rights, always = false }: Surroundings = {},
) {
  // Says yes to each question. With `always` it adds a permission update, which makes the yes hold
  // for the session.
  const ask = vi.fn(async () => ({ kind: 'permission', behavior: 'allow', permissionUpdates: always ? [{}] : [] }))
  const consent = {
    // The session's mode is read from the database, so this row is what puts `mode` into effect.
    captureOwner: () => ({ db: { queryOne: async () => ({ mode, planning: 0 }) } }),
    questions: { ask, dismiss: () => {} },
    rightsOf: () => rights,
  } as unknown as ConsentDeps
  const access: ComputerAccess = {
    callTool,
    getStatus: async () => ({ installed: true }),
  }
  const describeWindows = async (listing: object) => ({ ...listing, windows: [] })
  const endSession = vi.fn(async () => {})
  const computer = async () => ({ access: () => access, describeWindows, endSession })
  const tools = createComputerTools({ computer, consent })
  const server = await tools.server.create({ sessionId: 's', agentKind: 'codex', workingDir })
  // Client and server talk within this process, yet calls still pass through the protocol and the
  // tools' input schemas.
  const [end, transport] = InMemoryTransport.createLinkedPair()
  await server.connect(end)
  const client = new Client({ name: 'agent', version: '1' })
  await client.connect(transport)
  return {
    ...{ ask, endSession, closeSession: tools.closeSession },
    async call(name: string, args: object = {}) {
      const { content } = await client.callTool({ name, arguments: { ...args } })
      // The tools answer with JSON in a text part. An answer without one reads as an empty object.
      return JSON.parse((content as { text: string }[])[0]?.text ?? '{}')
    },
  }
}

/**
 * Process and window number of the scripted Login window.
 */
const place = { pid: 7, window_id: 1 }

test('an agent looks unasked, is asked before it types, and its names of things outlive our own looks', async () => {
  const { fields, callTool } = scriptedWindow()
  const { call, ask } = await openTools(callTool, 'ask')
  // This is the agent's one look of its own, and the names `s1:0` and `s1:1` used below come from
  // it.
  expect((await call('get_window_state', place)).data.snapshot_id).toBe('s1')
  expect(ask).not.toHaveBeenCalled()
  // The program drops the end of what is typed.
  const typed = await call('type_text', { ...place, element_token: 's1:0', text: 'Zoë Müller' })
  // The driver kept just `Zoë `, so the full value shows that the tools noticed the loss and put
  // in the rest.
  expect(typed).toMatchObject({ ok: true, data: { value: 'Zoë Müller', outcome: { status: 'confirmed' } } })
  expect(ask).toHaveBeenCalledWith(
    's',
    expect.objectContaining({
      toolName: 'computer_type_text',
      input: { program: 'Shop', window: 'Login', element: 'text', text: 'Zoë Müller' },
    }),
  )
  // The driver takes tokens of its newest look and no others, so the tools have to carry `s1:0`
  // over to that look by themselves.
  expect(await call('set_value', { ...place, element_token: 's1:0', value: 'Ada' })).toMatchObject({ ok: true })
  expect(fields[0]).toBe('Ada')
  // Agents do several things at once.
  const both = [0, 1].map((row) => call('type_text', { ...place, element_token: `s1:${row}`, text: '!' }))
  expect(await Promise.all(both)).toMatchObject([{ ok: true }, { ok: true }])
  expect(fields).toEqual(['Ada!', '!'])
  // Looks are counted from 1, so `s0` belongs to none and cannot be carried over. The agent is
  // told the driver's code and to look anew.
  const failed = await call('set_value', { ...place, element_token: 's0:0', value: 'Eve' })
  expect(failed).toMatchObject({
    ok: false,
    errorCode: 'stale_element_token',
    data: { fresh_state: { ok: true, next_step: 'get_window_state' } },
  })
})

test('the user reads which program and window it is, also where the agent has not looked', async () => {
  const { call, ask } = await openTools(scriptedWindow().callTool, 'ask')
  // The agent gives just numbers here. The names in the question have to be fetched from the
  // driver, and for `kill_app`, which has no window number, there is a program but no window.
  await call('press_key', { ...place, key: 'Return' })
  await call('kill_app', { pid: 7 })
  expect(ask.mock.calls).toMatchObject([
    ['s', { input: { program: 'Shop', window: 'Login', key: 'Return' } }],
    ['s', { input: { program: 'Shop' } }],
  ])
})

test('whoever allows a program for the session is still asked about each page in it', async () => {
  const { callTool, launched } = scriptedWindow()
  const { call, ask } = await openTools(callTool, 'ask', { always: true })
  const name = 'firefox'
  // Five launches lead to four questions. The second launch without pages is covered by the yes to
  // the first, but pages are asked about each time, even the same one twice.
  for (const urls of [undefined, undefined, ['https://a.test/'], ['https://a.test/'], ['--profile', 'a.html']]) {
    await call('launch_app', { name, urls })
  }
  // What is not a full address is taken as a file in the working folder. `--profile` thereby
  // becomes `/work/--profile`, which no longer begins with dashes and so cannot pass for an option
  // of the program.
  const pages = [['https://a.test/'], ['https://a.test/'], ['/work/--profile', '/work/a.html']]
  expect(ask.mock.calls).toMatchObject([['s', { input: { name } }], ...pages.map((urls) => ['s', { input: { urls } }])])
  // The driver would leave addresses to the program that the system opens them with.
  expect(launched).toEqual([{ name }, { name }, ...pages.map((urls) => ({ name, additional_arguments: urls }))])
})

test("what others write leads no agent to the user's windows", async () => {
  const { callTool, calls } = scriptedWindow()
  // Even a mode that skips questions does not help here, since the turn's rights go first. The
  // empty `calls` shows that the refusal comes before the driver is reached.
  const { call } = await openTools(callTool, 'bypassPermissions', { rights: { trust: 'others', reach: 'ask' } })
  expect(await call('get_window_state', place)).toMatchObject({ errorCode: 'PERMISSION_DENIED' })
  expect(calls).toEqual([])
})

test('a recording keeps no password, and a replay leaves typing it to the user', async () => {
  const workingDir = makeTestDir()
  const folder = path.join(workingDir, 'login')
  const { fields, callTool } = scriptedWindow()
  const { call, ask, closeSession, endSession } = await openTools(callTool, 'bypassPermissions', { workingDir })
  // A folder outside the working folder is refused.
  expect(await call('start_recording', { dir: '../elsewhere' })).toMatchObject({ ok: false })
  await call('start_recording', { dir: 'login' })
  // The agent's process is renewed, and its next one goes on.
  await closeSession('s', { isRenewed: true })
  // The recording is still running, so the session with the driver has to live on through the
  // renewal.
  expect(endSession).not.toHaveBeenCalled()
  // The recorded tree is what tells that row 1 is a password: `s9:1` points at it, while `s9:0` is
  // the name.
  const tree = '- [0] text "Name"\n- [1] password text ""'
  // The third action names no element, so nothing tells where its text went. It has to be treated
  // like a password, or `geheim` would stay in the recording.
  const actions = [
    { element_token: 's9:0', text: 'Ada' },
    { element_token: 's9:1', text: 'geheim' },
    { text: 'geheim' },
    { element_token: 's9:0', text: '!' },
  ]
  // Writes what a driver would leave behind, one folder for each action, from `turn-00001` to
  // `turn-00004`.
  for (const [index, args] of actions.entries()) {
    const turn = path.join(folder, `turn-0000${index + 1}`)
    fs.mkdirSync(turn, { recursive: true })
    const action = { tool: 'type_text', arguments: { ...place, session: 'x', ...args }, result_summary: 'Typed' }
    fs.writeFileSync(path.join(turn, 'action.json'), JSON.stringify(action))
    fs.writeFileSync(path.join(turn, 'before_state.json'), JSON.stringify({ tree_markdown: tree }))
  }
  // The folders are read after this call, by which time the secrets have to be gone from
  // `action.json`. The name typed in the first turn must still be there.
  await call('stop_recording')
  const written = fs.readdirSync(folder).map((turn) => fs.readFileSync(path.join(folder, turn, 'action.json'), 'utf8'))
  expect(written.join()).not.toContain('geheim')
  expect(written[0]).toContain('Ada')

  const replay = (from?: string) => call('replay_trajectory', { dir: 'login', ...(from && { from_step: from }) })
  // The first turn is replayed and the second, the password, stops the run. `next_step` is the
  // turn to go on from once the user has typed it.
  expect(await replay()).toMatchObject({
    ok: false,
    errorCode: 'USER_INPUT_NEEDED',
    data: { done: ['turn-00001'], stopped_at: 'turn-00002', next_step: 'turn-00003' },
  })
  // Starts behind the third turn, which has no text left to type either. The name field got `Ada`
  // in the first replay and `!` now, and the password field was never touched.
  expect(await replay('turn-00004')).toMatchObject({ ok: true, data: { done: ['turn-00004'] } })
  expect(fields).toEqual(['Ada!', ''])
  expect(ask).not.toHaveBeenCalled()
  // The same kind of renewal as above, but no recording runs any more, so this time the session
  // with the driver is ended.
  await closeSession('s', { isRenewed: true })
  expect(endSession).toHaveBeenCalledOnce()
  fs.rmSync(workingDir, { recursive: true })
})

/*
 * Runs the whole import against record files written into a temporary home and a test database of
 * its own for every test. A test writes records of Claude Code, Codex or pi, calls scan and then
 * import through the router as a window would, and compares the rows and session that result. The
 * reader does its work in the same thread, so cancelling takes effect at a known point. Scan comes
 * before import in every test, and a later scan shows what the import has changed.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { type PastSessionImportRequest, pastSessionChannels, sessionChannels } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { type Caller, createRouter } from '../../foundation/router'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { Handoffs } from '../../sessions/agentSwitch/handoffs'
import { createPastSessions } from '.'
import { findHomes as homes } from './agentHomes'
import { readConversation, scanRecords } from './readerTasks'
import type { Reader } from './types'

const { pastSessions: channels } = pastSessionChannels
const CLAUDE_ID = 'ac7e5bb8-661e-4355-b840-b3418dd761e1'
const CODEX_ID = '01a2ccb5-cb46-7160-b8d2-14c722011359'
const FORK_ID = '01a2ccb5-d003-7f00-82f8-8b9f218f844c'
const OTHER_ID = 'd1e2f3a4-0000-4000-8000-000000000009'
const PI_ID = '01a2ccb5-7e75-728a-9d7f-272bd2785880'

let database: TestDatabase
let home: string
let app: ReturnType<typeof start>
beforeEach(async () => {
  database = await createTestDatabase()
  home = fs.mkdtempSync(path.join(os.tmpdir(), 'past-sessions-'))
  app = start()
})
// The app is disposed of first, since it still holds the client of the database and paths under
// the home that are removed after it.
afterEach(async () => {
  await app.dispose()
  database.close()
  fs.rmSync(home, { recursive: true, force: true })
})

/** Reads in the same thread, so that a test can stop in the middle. */
const reader: Reader = {
  async scan(task, take) {
    for (const part of scanRecords({ kind: 'scan', ...task })) take(part)
  },
  async read(task, take, signal) {
    // The signal is looked at after a part was read and before it is handed over. A cancel that
    // arrives while a part is being taken therefore stops the reading at the next part, not within
    // the current one.
    for (const part of readConversation({ kind: 'read', ...task })) {
      signal.throwIfAborted()
      await take(part)
    }
  },
  dispose() {},
}

/**
 * Stands for whoever asks, and stays current throughout. Without an argument its pushes go
 * nowhere, which is enough where a test only needs the database.
 */
const owner = (push: ReturnType<CaptureOwner>['push'] = () => {}): ReturnType<CaptureOwner> => ({
  isCurrent: () => true,
  db: database.client,
  push,
})

function start() {
  const pushes: { channel: string; payload: unknown }[] = []
  const window = { isAlive: () => true }
  const shell = { bridge: { onCall: () => () => {} }, windows: { all: () => [] } }
  // The router gets only the few members given here, hence the cast. The bridge never delivers a
  // call, because ask dispatches directly.
  const router = createRouter(shell as unknown as Parameters<typeof createRouter>[0])
  const storePicture = vi.fn(async () => ({ url: 'marnu-media://blobs/x.png' }))
  const { dispose } = createPastSessions({
    captureOwner: () => owner((channel, payload) => void pushes.push({ channel: channel.name, payload })),
    router,
    reader,
    storePicture,
    userDataDir: path.join(home, 'data'),
    workersDir: '',
    // HOME is the one variable there is, so the folders of the agents are looked for below the
    // temporary home and not in that of whoever runs the tests.
    environment: async () => ({ HOME: home }),
    logger: { info() {}, warn() {} },
  })
  const ask = (channel: { readonly name: string }, ...args: unknown[]) =>
    router.dispatch({ kind: 'window', window } as Caller, channel.name, args)
  return {
    dispose,
    pushes,
    storePicture,
    scan: async () => (await ask(channels.scan, 0)) as Awaited<ReturnType<typeof scanType>>,
    import: async (keys: readonly string[], models: PastSessionImportRequest['models'] = {}) =>
      ask(channels.importSessions, { keys, models }),
    cancel: () => ask(channels.cancelImport),
  }
}
/**
 * Exists for the type checker alone and has no value at run time. It lends the scan call above the
 * result type that its channel declares.
 */
declare const scanType: NonNullable<typeof channels.scan.types>

/**
 * Takes a path relative to the home and replaces the whole file, so a record that grows has to be
 * written again with its earlier lines. Strings go in as they are, which allows for lines that are
 * no valid JSON; objects become one line each.
 */
function write(file: string, ...lines: readonly (string | object)[]): string {
  const full = path.join(home, file)
  fs.mkdirSync(path.dirname(full), { recursive: true })
  fs.writeFileSync(full, lines.map((line) => `${typeof line === 'string' ? line : JSON.stringify(line)}\n`).join(''))
  return full
}

/**
 * Seconds above 59 carry over into minutes: at(449) is 10:07:29 on the same day. Larger numbers
 * are thus later times, however many lines a test needs.
 */
const at = (second: number) => new Date(Date.UTC(2026, 4, 1, 10, 0, second)).toISOString()

/**
 * The uuid is made of type, second and length of the content, so lines of one second stay distinct
 * if their contents differ in length. Answers of the same second share a message id. What is given
 * in more comes last and overrides the defaults, such as the entrypoint.
 */
const claudeLine = (second: number, type: 'user' | 'assistant', content: unknown, more: object = {}) => ({
  type,
  uuid: `${type}-${second}-${JSON.stringify(content).length}`,
  timestamp: at(second),
  cwd: '/work/site',
  entrypoint: 'cli',
  sessionId: CLAUDE_ID,
  message: { role: type, content, ...(type === 'assistant' && { model: 'claude-x', id: `request-${second}` }) },
  ...more,
})

const writeClaude = (...lines: readonly (string | object)[]) =>
  write(`.claude/projects/-work-site/${CLAUDE_ID}.jsonl`, ...lines)

/**
 * Gives each row as "role: content" in the order of the conversation, with rowid deciding between
 * equal times. Content of the user is stored as JSON and only its text is shown; other roles are
 * shown as stored.
 */
const rows = (sessionId: string) =>
  database.connection
    .prepare('SELECT role, content, tool_use_id FROM messages WHERE session_id = ? ORDER BY created_at, rowid')
    .all(sessionId)
    .map((row) => {
      const { role, content } = row as { role: string; content: string }
      return `${role}: ${role === 'user' ? JSON.parse(content).text : content}`
    })

const session = (id: string) => database.connection.prepare('SELECT * FROM sessions WHERE id = ?').get(id)

test('a conversation of Claude Code becomes a session that goes on where it ended', async () => {
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'aGk=' } }
  // Five of these lines must leave no row: the unknown type, the output of a local command, the
  // line that was cut off, the answer from a sidechain and the summary of a compaction. The tag
  // about the opened file is taken out of the message around it, and the queued command counts as
  // something the user said.
  const file = writeClaude(
    { type: 'something-new', payload: [1] },
    claudeLine(1, 'user', '<local-command-stdout>x</local-command-stdout>'),
    claudeLine(2, 'user', [{ type: 'text', text: '<ide_opened_file>a.ts</ide_opened_file>Fix the\n login' }, picture]),
    '{"type":"user","message":{"content":"cut o',
    claudeLine(3, 'assistant', [{ type: 'thinking', thinking: 'Hm.' }]),
    claudeLine(3, 'assistant', [{ type: 'tool_use', id: 't1', name: 'Bash', input: { command: 'ls' } }]),
    claudeLine(3, 'assistant', [{ type: 'text', text: 'of a subagent' }], { isSidechain: true }),
    claudeLine(4, 'user', [{ type: 'tool_result', tool_use_id: 't1', content: 'a.ts' }]),
    { type: 'attachment', uuid: 'q', timestamp: at(5), attachment: { type: 'queued_command', prompt: 'Quickly' } },
    claudeLine(6, 'user', 'What was said before, in short', { isCompactSummary: true }),
    claudeLine(7, 'assistant', [{ type: 'text', text: 'Done.' }]),
    { type: 'custom-title', customTitle: 'The login' },
  )
  const before = fs.readFileSync(file)
  const { candidates } = await app.scan()
  // The id of an imported session is made of the agent and the agent's own id, so tests can name
  // it in advance.
  const key = `claude-${CLAUDE_ID}`
  expect(candidates).toMatchObject([
    { key, agent: 'claude-code', title: 'The login', projectDir: '/work/site', updatedAt: at(7), sessionId: null },
  ])

  const model = { model: 'claude-x', providerId: 'p', effort: 'high', permissionMode: 'ask' }
  // The key is given twice on purpose: one session must come of it, not two.
  expect(await app.import([key, key], { 'claude-code': model })).toMatchObject({ inserted: 1, failed: [] })
  expect(session(key)).toMatchObject({
    title: 'The login',
    working_dir: '/work/site',
    sdk_session_id: CLAUDE_ID,
    agent_kind: 'cc',
    provider_id: 'p',
    updated_at: Date.parse(at(7)),
  })
  expect(rows(key)).toEqual([
    'user: Fix the\n login',
    'thinking: Hm.',
    'tool_use: {"toolUseId":"t1","toolName":"Bash","input":{"command":"ls"}}',
    'tool_result: a.ts',
    'user: Quickly',
    'assistant: Done.',
  ])
  expect(app.storePicture).toHaveBeenCalledExactlyOnceWith(new Uint8Array(Buffer.from('hi')), 'image/png')
  expect(
    app.pushes.find(({ channel }) => channel === sessionChannels.localDb.sessionsPush.onCreated.name),
  ).toBeDefined()
  // Importing only reads. The user's own record has to be the same afterwards, byte for byte.
  expect(fs.readFileSync(file)).toEqual(before)
})

test('a second import adds only what was said since, outside the app', async () => {
  const first = [claudeLine(1, 'user', 'One'), claudeLine(2, 'assistant', [{ type: 'text', text: 'Yes' }])]
  writeClaude(...first)
  const key = `claude-${CLAUDE_ID}`
  await app.scan()
  await app.import([key])
  expect((await app.scan()).candidates).toMatchObject([{ sessionId: key, hasNews: false }])
  // Importing again without news counts as an update, yet adds no rows.
  expect(await app.import([key])).toMatchObject({ inserted: 0, updated: 1 })
  expect(rows(key)).toHaveLength(2)

  // The message at second 20 carries the entrypoint of this app, the one at second 40 doesn't.
  // Only the latter may be added to the existing session.
  writeClaude(...first, claudeLine(20, 'user', 'Here', { entrypoint: 'marnu' }), claudeLine(40, 'user', 'Outside'))
  expect((await app.scan()).candidates).toMatchObject([{ sessionId: key, hasNews: true }])
  await app.import([key])
  expect(rows(key)).toEqual(['user: One', 'assistant: Yes', 'user: Outside'])

  // A deleted session no longer counts as the import of this conversation. The next import makes a
  // new one whose id ends in -2, and that one takes in "Here" as well, because no session holds it
  // any more.
  database.connection.prepare(`UPDATE sessions SET status = 'deleted'`).run()
  expect((await app.scan()).candidates).toMatchObject([{ sessionId: null }])
  await app.import([key])
  expect(rows(`${key}-2`)).toEqual(['user: One', 'assistant: Yes', 'user: Here', 'user: Outside'])
})

test('what is broken off leaves nothing, and neither does a crash', async () => {
  // With at most 40 rows in a part, 450 messages arrive in twelve parts, so the import is still
  // under way when it is cancelled.
  const lines = Array.from({ length: 450 }, (_, index) => claudeLine(index, 'user', `Message ${index}`))
  writeClaude(...lines)
  const key = `claude-${CLAUDE_ID}`
  await app.scan()
  // The original is kept before the spy replaces it, for the mock still has to do the real work.
  const { tx } = database.client
  let batches = 0
  vi.spyOn(database.client, 'tx').mockImplementation(async (name, args) => {
    // Two transactions have gone through by now, so there is something to take back. Later calls
    // pass straight on, which lets the import at the end of the test succeed.
    if (++batches === 3) await app.cancel()
    return tx(name, args)
  })
  expect(await app.import([key])).toMatchObject({ inserted: 0, isCancelled: true })
  expect([rows(key), session(key)]).toEqual([[], undefined])

  // Rows without a session are what a crash in the middle of an import leaves. The next scan has
  // to remove those under the key of an import and keep the one that belongs to none.
  const insert = 'INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES (?, ?, ?, ?, ?, 1)'
  database.connection.prepare(insert).run('left', key, 'left', 'user', 'left over')
  database.connection.prepare(insert).run('other', 'other', 'other', 'user', 'not of an import')
  await app.scan()
  expect([rows(key).length, database.connection.prepare('SELECT id FROM messages').pluck().all()]).toEqual([
    0,
    ['other'],
  ])
  expect(await app.import([key])).toMatchObject({ inserted: 1 })
  expect(rows(key)).toHaveLength(450)
})

test('a conversation that ends with a long record is as new as its record', async () => {
  // The last line is longer than the 64 KiB that readLastRecords takes from the end, so no whole
  // record is found there and lastTime turns to the time of the file. That is why the test sets it
  // to second 9.
  const file = writeClaude(claudeLine(1, 'user', 'Look'), claudeLine(9, 'user', 'x'.repeat(100_000)))
  fs.utimesSync(file, new Date(at(9)), new Date(at(9)))
  expect((await app.scan()).candidates).toMatchObject([{ updatedAt: at(9) }])
})

/**
 * The ordinal serves as the second too, so the order within a thread and the order in time agree.
 */
const codexLine = (ordinal: number, role: 'user' | 'assistant', text: string) => ({
  timestamp: at(ordinal),
  ordinal,
  type: 'response_item',
  payload: { type: 'message', role, content: [{ type: role === 'user' ? 'input_text' : 'output_text', text }] },
})

const codexHeader = (id: string, ordinal: number, more: object = {}) => ({
  timestamp: at(ordinal),
  ordinal,
  type: 'session_meta',
  payload: { id, timestamp: at(ordinal), cwd: '/work/site', originator: 'codex_cli', source: 'cli', ...more },
})

test('threads of Codex that were taken back or forked are read with what they go on from', async () => {
  const day = '.codex/sessions/2026/05/01/rollout-2026-05-01T10-00'
  // The end is exclusive: of the first file, ordinals 0 to 3 go on into what is based on it. "One"
  // and "First" are kept, while "Two" with ordinal 4 is dropped.
  const base = { history_base: { thread_id: CODEX_ID, end_ordinal_exclusive: 4 } }
  write(
    `${day}-00-${CODEX_ID}.jsonl`,
    codexHeader(CODEX_ID, 0),
    codexLine(1, 'user', '<environment_context>x</environment_context>'),
    codexLine(2, 'user', 'One'),
    codexLine(3, 'assistant', 'First'),
    codexLine(4, 'user', 'Two'),
    { ordinal: 5, timestamp: at(5), type: 'response_item', payload: { type: 'not_known_yet' } },
  )
  // The header names the same thread as the first file, so this continues that conversation and
  // replaces its end. Both files together give one candidate.
  write(
    `${day}-10-${CODEX_ID}_${FORK_ID}.jsonl`,
    codexHeader(CODEX_ID, 10, base),
    codexLine(11, 'user', 'Three'),
    {
      timestamp: at(12),
      type: 'response_item',
      payload: { type: 'function_call', name: 'shell', call_id: 'c', arguments: '{"command":["bash","-lc","ls"]}' },
    },
    {
      timestamp: at(13),
      type: 'response_item',
      payload: { type: 'function_call_output', call_id: 'c', output: '{"output":"a.ts"}' },
    },
  )
  // Has the same base but an id of its own, so it becomes a second conversation beginning with the
  // same two messages.
  write(`${day}-08-${FORK_ID}.jsonl`, codexHeader(FORK_ID, 8, base), codexLine(9, 'user', 'Forked'))
  // Codex' desktop program keeps its own.
  const elsewhere = homes({ HOME: home }).formerCodex?.at(-1) ?? ''
  // The helper joins its path to the home, so the absolute folder is made relative first.
  const other = path.join(path.relative(home, elsewhere), 'archived_sessions')
  write(`${other}/rollout-2026-05-01T09-00-00-${OTHER_ID}.jsonl`, codexHeader(OTHER_ID, 1), codexLine(2, 'user', 'Old'))
  // A thread started by another agent is not offered. It accounts for the one rejected of Codex
  // below.
  write(
    `${day}-20-${PI_ID}.jsonl`,
    codexHeader(PI_ID, 20, { source: { subagent: 'review' } }),
    codexLine(21, 'user', 'Check'),
  )
  write('.codex/session_index.jsonl', { id: FORK_ID, thread_name: 'Another way' })

  const { candidates, rejected } = await app.scan()
  // The latest come first: their last records are from seconds 13, 9 and 2. The second title comes
  // from the session index instead of the first message.
  expect(candidates.map(({ title }) => title)).toEqual(['One', 'Another way', 'Old'])
  expect(rejected).toMatchObject({ codex: 1, existing: 0 })
  await app.import(candidates.map(({ key }) => key))
  expect(rows(`codex-${CODEX_ID}`)).toEqual([
    'user: One',
    'assistant: First',
    'user: Three',
    'tool_use: {"toolUseId":"c","toolName":"command_execution","input":{"command":"ls"}}',
    'tool_result: a.ts',
  ])
  expect(rows(`codex-${FORK_ID}`)).toEqual(['user: One', 'assistant: First', 'user: Forked'])
  expect(rows(`codex-${OTHER_ID}`)).toEqual(['user: Old'])
})

/**
 * The time follows from the length of the id: "a" and "b" are at second 20, "bb" is at second 40
 * and so the latest.
 */
const piLine = (id: string, text: string, role = 'user') => ({
  type: 'message',
  id,
  timestamp: at(id.length * 20),
  message: { role, content: [{ type: 'text', text }] },
})

// In the first case the copy holds only a setting beyond the record, so it is replaced and the
// agent reads the news there. In the others the copy stays as it is, and the agent has to be told.
test.each([
  { case: 'has only been opened here', added: [{ type: 'model_change', id: 'm' }], isTold: false },
  { case: 'has gone on here, too', added: [piLine('b', 'Here')], isTold: true },
  { case: 'has another agent here', added: [], isTold: true, sql: `UPDATE sessions SET agent_kind = 'codex'` },
  { case: 'goes on in another record', added: [], isTold: true, sql: `UPDATE sessions SET sdk_session_id = 'other'` },
])('an agent hears what was said in the terminal when its conversation $case', async ({ added, isTold, sql }) => {
  const name = `2026-05-01_${PI_ID}.jsonl`
  const header = { type: 'session', id: PI_ID, timestamp: at(1), cwd: '/work/site' }
  const original = `.pi/agent/sessions/--work--/${name}`
  write(original, header, piLine('a', 'Hello'))
  await app.scan()
  const key = `pi-${PI_ID}`
  await app.import([key])
  const copy = `data/pi/sessions/${name}`
  // The folder in the header differs from the record's. That alone must not count as something
  // said in the copy, since the comparison starts after the first line.
  const here = [{ ...header, cwd: '/moved' }, piLine('a', 'Hello'), ...added]
  write(copy, ...here)
  if (sql) database.connection.prepare(sql).run()

  const record = write(original, header, piLine('a', 'Hello'), piLine('bb', 'In the terminal'))
  await app.scan()
  expect(await app.import([key])).toMatchObject({ updated: 1, failed: [] })
  expect(rows(key)).toContain('user: In the terminal')
  const told = new Handoffs({ userDataDir: home })
  const account = await told.tell(owner(), key)
  if (isTold) expect(account).toMatch(/elsewhere.*In the terminal/s)
  else expect(account).toBeNull()
  const copied = fs.readFileSync(path.join(home, copy), 'utf8')
  // Either the copy has become the record, or the agent was told; exactly one of the two holds in
  // each case.
  expect(copied === fs.readFileSync(record, 'utf8')).toBe(!isTold)
})

test('pi goes on from a copy of its record; what began in this app is not offered', async () => {
  const name = `2026-05-01_${PI_ID}.jsonl`
  // The working folder is the home itself, which makes this a dialogue and not part of a project.
  write(
    `.pi/agent/sessions/--home--/${name}`,
    { type: 'session', id: PI_ID, timestamp: at(1), cwd: home },
    {
      type: 'message',
      id: 'a',
      timestamp: at(2),
      message: { role: 'user', content: [{ type: 'text', text: 'Hello' }] },
    },
  )
  writeClaude(claudeLine(1, 'user', 'In the app', { entrypoint: 'marnu' }))
  const { candidates, rejected } = await app.scan()
  expect(candidates).toMatchObject([{ title: 'Hello', sidebarBucket: 'dialogue' }])
  expect(rejected.existing).toBe(1)
  await app.import([`pi-${PI_ID}`])
  // The copy keeps the name of the record, and no temporary file remains beside it.
  expect(fs.readdirSync(path.join(home, 'data/pi/sessions'))).toEqual([name])
})

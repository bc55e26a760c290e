/*
 * Runs named transactions by name against a real SQLite database and then reads the rows back.
 * Each test gets a new database with one session, `s`, and adds the messages it needs. The answers
 * of `run` tell what a transaction claims to have done; `session`, `message` and `visible` show
 * what the tables really hold. Many tests call a transaction twice, because a repeated call must
 * find nothing left to do.
 */
import type { Database } from 'better-sqlite3'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { addMessage, addSession } from '../schema/testRows'
import { createTestDatabase } from '../testing/testDatabase'
import { runNamedTransaction } from '.'

let connection: Database
// The native conversation and the old preview are there to be lost or kept: tests tell by them
// whether a transaction has touched the session.
beforeEach(async () => {
  connection = (await createTestDatabase()).connection
  addSession(connection, 's', { sdk_session_id: 'native', list_preview: 'old', list_preview_role: 'user' })
})
afterEach(() => connection.close())

const run = (name: string, args: unknown) => runNamedTransaction(connection, name, args)
const session = (id = 's') => connection.prepare('SELECT * FROM sessions WHERE id = ?').get(id)
const message = (id: string) => connection.prepare('SELECT * FROM messages WHERE id = ?').get(id)
/**
 * In order of insertion, not of time. Only `rewind_at` hides a message here, so those from before
 * a clear are listed too.
 */
const visible = (id = 's') =>
  connection
    .prepare('SELECT client_id FROM messages WHERE session_id = ? AND rewind_at IS NULL ORDER BY rowid')
    .pluck()
    .all(id)

// 'constructor' is a name that every plain object inherits, so a bare lookup in a record of
// transactions would find something. The other patterns begin with `^`, because the path of the
// bad argument has to open the message, down to the index in a list as in `messages.0.clientId`.
test.each<[string, unknown, RegExp]>([
  ['constructor', {}, /unknown transaction/],
  ['message.updateContent', null, /^message\.updateContent args /],
  ['message.updateContent', { sessionId: 's', clientId: 'a', content: 1 }, /^content /],
  ['message.import', { sessionId: 's', clientIdPrefix: 'p:', messages: [{ id: 'x' }] }, /^messages\.0\.clientId /],
  ['context.rebuild', { sessionId: 's', markerId: 'x', markerClientId: 'x', markerContent: '' }, /^markerCreatedAt /],
])('%s refuses %j', (name, args, message) => {
  // A pattern alone would check only the message; the matcher also holds the error to its code.
  expect(() => run(name, args)).toThrow(
    expect.objectContaining({ code: 'INVALID_ARGUMENT', message: expect.stringMatching(message) }),
  )
})

describe('session.agentSwitchFallback', () => {
  const args = { sessionId: 's', boundaryClientId: 'switch', boundaryContent: '{"consumed":false}', updatedAt: 50 }

  test('forgets the agent conversation and rewrites the boundary', () => {
    addMessage(connection, 's', 'switch', { role: 'agent_switch' })
    run('session.agentSwitchFallback', args)
    expect(session()).toMatchObject({ sdk_session_id: null, updated_at: 50 })
    expect(message('switch')).toMatchObject({ content: args.boundaryContent })
  })

  // Gone means hidden here: the boundary's row exists but carries a `rewind_at`. The session must
  // keep both its native id and its old `updated_at`, so no half of the change may remain.
  test('changes nothing when the boundary is gone', () => {
    addMessage(connection, 's', 'switch', { role: 'agent_switch', rewind_at: 3 })
    expect(() => run('session.agentSwitchFallback', args)).toThrow(
      expect.objectContaining({ code: 'NOT_FOUND', message: 'Agent switch boundary 不存在: switch' }),
    )
    expect(session()).toMatchObject({ sdk_session_id: 'native', updated_at: 1 })
  })
})

// The content is written in all three cases, also to the rewound message, hence `changes: 1` each
// time. Only a visible user message costs the session its preview, which becomes null and not the
// new text. A client id that is not there answers 0 and does not throw.
test.each([
  ['a visible user message', {}, null],
  ['a rewound message', { rewind_at: 5 }, 'old'],
  ['another role', { role: 'tool_result' }, 'old'],
])('new content of %s leaves the preview %j', (_, columns, preview) => {
  addMessage(connection, 's', 'm', columns)
  expect(run('message.updateContent', { sessionId: 's', clientId: 'm', content: 'new' })).toEqual({ changes: 1 })
  expect(session()).toMatchObject({ list_preview: preview })
  expect(run('message.updateContent', { sessionId: 's', clientId: 'none', content: 'new' })).toEqual({ changes: 0 })
})

test('after a clear only a visible user message is hidden, and once', () => {
  addMessage(connection, 's', 'm')
  addMessage(connection, 's', 'answer', { role: 'assistant' })
  const hide = (clientId: string) => run('message.rewindUserAfterClear', { sessionId: 's', clientId, rewoundAt: 9 })
  // The calls run from left to right, so the second `hide('m')` meets a message that is already
  // hidden. The assistant's answer is refused by its role, without an error.
  expect([hide('m'), hide('m'), hide('answer')]).toEqual([{ changes: 1 }, { changes: 0 }, { changes: 0 }])
  expect(visible()).toEqual(['answer'])
  expect(session()).toMatchObject({ list_preview: null })
})

test('one holder gets a lease, and no history shows it', () => {
  const lease = (id: string) =>
    run('message.leaseMutate', {
      op: 'insert',
      sessionId: 's',
      clientId: 'lease:owner',
      id,
      content: 'token',
      agentMeta: '{}',
      createdAt: 7,
    })
  // Both calls use the same client id under different row ids, so it is the client id that decides
  // who holds the lease. The loser learns it from `changes: 0`.
  expect([lease('1'), lease('2')]).toEqual([{ changes: 1 }, { changes: 0 }])
  expect(visible()).toEqual([])
})

describe('context.rebuild', () => {
  const args = {
    sessionId: 's',
    markerId: 'marker',
    markerClientId: 'context-rebuild:1',
    markerContent: '{"reason":"context-overflow"}',
    markerCreatedAt: 60,
    updatedAt: 60,
    expectedClearedAt: null,
  }

  test('marks the place and keeps the route', () => {
    run('context.rebuild', args)
    expect(message('marker')).toMatchObject({ role: 'context_rebuild', agent_kind: 'cc', created_at: 60 })
    expect(session()).toMatchObject({ updated_at: 60, sdk_session_id: 'native' })
  })

  // Two things can have changed since the caller looked: the time of the last clear and the native
  // conversation. Each has its own refusal.
  test('moves to another route only from the conversation that the caller saw', () => {
    const route = { expectedSdkSessionId: 'native', agentKind: 'codex', model: 'm2' }
    expect(() => run('context.rebuild', { ...args, expectedClearedAt: 5 })).toThrow(/cleared meanwhile/)
    const stale = { ...args, replacementRoute: { ...route, expectedSdkSessionId: 'older' } }
    expect(() => run('context.rebuild', stale)).toThrow(/replaced meanwhile/)
    // Neither refusal may leave a marker. The next call can therefore use the same marker ids and
    // succeed.
    expect(message('marker')).toBeUndefined()
    run('context.rebuild', { ...args, replacementRoute: route })
    expect(session()).toMatchObject({ sdk_session_id: null, agent_kind: 'codex', model: 'm2', effort: '' })
  })
})

test('large tool results shrink to a note of their size, once', () => {
  // Three bytes each in UTF-8: 2000 characters make 6000 bytes. Counted in characters, the text
  // would stay under the limit of 4096 and not be compacted.
  const large = '中'.repeat(2000)
  addMessage(connection, 's', 'large', { role: 'tool_result', content: large })
  addMessage(connection, 's', 'small', { role: 'tool_result', content: 'ok' })
  addMessage(connection, 's', 'said', { role: 'assistant', content: large })
  const compact = () => run('toolResults.compactSession', { sessionId: 's', now: 70 })
  expect(compact()).toEqual({ compactedRows: 1, originalBytes: 6000 })
  const note = { type: 'tool_result_compacted', version: 1, originalBytes: 6000, compactedAt: 70 }
  // Compared as text, so the order of the keys counts, and `compactedAt` must be written as 70 and
  // not as 70.0.
  expect(message('large')).toMatchObject({ content: JSON.stringify(note) })
  expect(message('said')).toMatchObject({ content: large })
  // The note is 82 bytes long, far below the limit, so a second run does not take it for a large
  // result and replace its `originalBytes`.
  expect(compact()).toEqual({ compactedRows: 0, originalBytes: 0 })
})

test('a rewind hides the target and all that came after it, also within one millisecond', () => {
  // No time is given for these three, so the order of insertion has to part `first` from `target`.
  for (const id of ['first', 'target', 'later']) addMessage(connection, 's', id)
  addMessage(connection, 's', 'last', { created_at: 2 })
  const rewind = () => run('message.rewind', { sessionId: 's', targetClientId: 'target', rewoundAt: 80 })
  expect(rewind()).toEqual({ clientIds: ['target', 'later', 'last'] })
  expect(visible()).toEqual(['first'])
  // The target is hidden by now, so a repeated rewind finds no place to start from and answers an
  // empty list.
  expect(rewind()).toEqual({ clientIds: [] })
})

describe('session.fork', () => {
  const newSession = {
    id: 'fork',
    title: 'Fork',
    workspaceKind: 'project',
    model: 'm',
    effort: 'high',
    permissionMode: 'ask',
    agentKind: 'cc',
    extraDirs: '[]',
    source: 'desktop',
    createdAt: 90,
    updatedAt: 90,
    parentSessionId: 's',
  }

  // `cleared` has the very time of the clear, 1, and still counts as cleared. The other four share
  // the time 2, so only the order of insertion puts `after` behind `b`. With `rewound` left out,
  // `a` and `b` remain.
  test('copies what was visible up to the message', () => {
    addMessage(connection, 's', 'cleared', { created_at: 1 })
    connection.exec("UPDATE sessions SET cleared_at = 1 WHERE id = 's'")
    addMessage(connection, 's', 'a', { created_at: 2, agent_meta: '{"uuid":"u1","parentUuid":"gone"}' })
    addMessage(connection, 's', 'rewound', { created_at: 2, rewind_at: 3 })
    addMessage(connection, 's', 'b', { created_at: 2 })
    addMessage(connection, 's', 'after', { created_at: 2 })
    const args = {
      session: newSession,
      sourceSessionId: 's',
      lastClientId: 'b',
      sdkSessionId: 'n2',
      uuidMap: [['u1', 'v1']],
    }
    expect(run('session.fork', args)).toEqual({ copiedMessages: 2 })
    expect(visible('fork')).toEqual(['a', 'b'])
    expect(session('fork')).toMatchObject({ sdk_session_id: 'n2', forked_at_message_id: 'b', parent_session_id: 's' })
    const copy = connection.prepare("SELECT agent_meta FROM messages WHERE session_id = 'fork'").pluck().get()
    // `u1` is in the map and becomes `v1`. The parent `gone` is not, and its key is dropped rather
    // than left pointing to a message that the fork does not have.
    expect(copy).toBe('{"uuid":"v1"}')
    // The source keeps `cleared`, `a`, `b` and `after`: a fork copies and moves nothing.
    expect(visible()).toHaveLength(4)
  })

  test('a bad field of the session leaves no session behind', () => {
    addMessage(connection, 's', 'a')
    const args = { session: { ...newSession, title: 1 }, sourceSessionId: 's', lastClientId: 'a' }
    expect(() => run('session.fork', args)).toThrow(/^session\.title /)
    expect(session('fork')).toBeUndefined()
  })
})

test('an import adds only what the session lacks', () => {
  addMessage(connection, 's', 'typed', { content: JSON.stringify({ text: 'go on' }), created_at: 1000 })
  addMessage(connection, 's', 'said', { role: 'assistant', content: 'See `src/a b.ts` now', created_at: 90_000 })
  const line = (clientId: string, role: string, content: string, createdAt: number) => ({
    id: `id-${clientId}`,
    clientId,
    role,
    content,
    createdAt,
  })
  // The first two are in the session already, in another form: 'go on' is stored there as JSON,
  // 100 ms later, and the file reference as plain code, 88 seconds later. The third repeats the
  // user's words 94 seconds after the stored ones and is a message of its own. The fourth has the
  // same text in another role.
  const messages = [
    line('import_:1', 'user', 'go on', 900),
    line('import_:2', 'assistant', 'See 【F:src/a%20b.ts†L1-L2】 now', 2000),
    line('import_:3', 'user', 'go on', 95_000),
    line('import_:4', 'tool_result', 'go on', 95_000),
  ]
  const importAll = () => run('message.import', { sessionId: 's', clientIdPrefix: 'import_:', messages })
  expect(importAll()).toEqual({ insertedClientIds: ['import_:3', 'import_:4'] })
  // The same lines again, with the same ids: what the first import added must be recognized too.
  expect(importAll()).toEqual({ insertedClientIds: [] })
})

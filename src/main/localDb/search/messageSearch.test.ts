/*
 * Runs the built statements on a real database and compares the ids they find. The rows are
 * written once, while the module loads, and only read afterwards, so the tests can share them.
 * `find` sorts the ids, which leaves the ranking out of the comparison; null means that no
 * statement was built, an empty list that nothing matched.
 */
import { afterAll, describe, expect, test } from 'vitest'
import { addMessage, addSession } from '../schema/testRows'
import { createTestDatabase } from '../testing/testDatabase'
import { type MessageSearchHit, type MessageSearchRequest, messageSearchStatement } from './messageSearch'

const database = await createTestDatabase()
const { connection } = database
afterAll(() => database.close())

addSession(connection, 'open', { cleared_at: 10 })
addSession(connection, 'archived', { status: 'archived', source: 'feishu', working_dir: '/w', agent_kind: 'codex' })
const texts = {
  running: 'The tests were running all night',
  near: 'NEAR the end OR not',
  chinese: '修复了数据库的错误',
  mixed: '用 SQLite 存储会话',
  user: JSON.stringify({ text: 'first line\nsecond "line"', files: [] }),
  cafe: 'the café, closed',
}
for (const [id, content] of Object.entries(texts)) {
  addMessage(connection, 'open', id, { content, created_at: 20, role: id === 'user' ? 'user' : 'assistant' })
}
addMessage(connection, 'open', 'cleared', { content: 'running', created_at: 5 })
addMessage(connection, 'archived', 'old', { content: 'running', created_at: 30 })

/**
 * Any request that is passed replaces both defaults: {} searches the archived session and cleared
 * messages too.
 */
function find(query: string, request: Partial<MessageSearchRequest> = { sessionIds: ['open'], excludeCleared: true }) {
  const statement = messageSearchStatement({ query, poolLimit: 100, ...request })
  if (!statement) return null
  const hits = connection.prepare(statement.sql).all(...statement.params) as MessageSearchHit[]
  return hits.map((hit) => hit.id).sort()
}

// Han characters typed together form a phrase: '据数' finds nothing because the text has 数 before 据.
test.each([
  ['run', ['running']],
  ['night test', ['running']],
  ['running closed', []],
  ['second', ['user']],
  ['files', []],
  ['cafe', ['cafe']],
  ['库', ['chinese']],
  ['数据库', ['chinese']],
  ['据数', []],
  ['错误 修复', ['chinese']],
  ['sqlite存储', ['mixed']],
  ['"the end"', ['near']],
  ['"end the"', []],
  ['“the end”', ['near']],
])('%s finds %j', (query, ids) => expect(find(query)).toEqual(ids))

// As a column filter 'content:near' would find 'near'; as text it also asks for the word
// "content". Long input is cut to 256 characters and 32 tokens, and repeated terms collapse, so
// 'the near end ' comes down to three.
test.each([
  ['NEAR(the end)', ['near']],
  ['or NOT', ['near']],
  ['content:near', []],
  ['near* ^end + -the', ['near']],
  ['"near', ['near']],
  ['near"', ['near']],
  ['"""near""" \'; DROP TABLE messages; --', []],
  ['near 🎉', ['near']],
  ['near\0end', ['near']],
  ['the near end '.repeat(100_000), ['near']],
  [Array.from({ length: 5000 }, (_, index) => `word${index}`).join(' '), []],
  ['修'.repeat(100_000), []],
  ['', null],
  ['  🎉 "*" -- ()', null],
])('%j is only ever text', (query, ids) => expect(find(query)).toEqual(ids))

describe('filters', () => {
  // Both time limits are inclusive: 20 to 29 keeps 'running', created at 20, and drops 5 and 30.
  // An empty list of sessions matches nothing, unlike one left out.
  test.each<[Partial<MessageSearchRequest>, string[]]>([
    [{}, ['cleared', 'old', 'running']],
    [{ excludeCleared: true }, ['old', 'running']],
    [{ sessionStatuses: ['active'] }, ['cleared', 'running']],
    [{ sessionCondition: "sessions.source = 'feishu'", workingDirs: ['/w', '/v'], agentKind: 'codex' }, ['old']],
    [{ roles: ['assistant'] }, ['running']],
    [{ fromMs: 20, toMs: 29 }, ['running']],
    [{ sessionIds: [] }, []],
  ])('%j', (request, ids) => expect(find('running', request)).toEqual(ids))

  // The pool takes the highest index rows first, and 'old' was added last.
  test('a full pool holds the newest matches', () => expect(find('running', { poolLimit: 1 })).toEqual(['old']))
})

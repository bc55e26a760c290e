/*
 * Checks what lists and searches tell about stored sessions. Each test gets a database of its own,
 * fills it with rows directly through the connection, and then asks the app by channel, so that
 * parsing, SQL and ranking run together. Most searches are reduced to the ids of the sessions in
 * their order, which is the ranking that the tests expect.
 */
import { conversationSearchChannels, sessionChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { startTestRecords } from '../records.testing'

const { sessions, sessionsPush } = sessionChannels.localDb
const { conversations } = conversationSearchChannels.localDb

let database: TestDatabase
let app: ReturnType<typeof startTestRecords>
beforeEach(async () => {
  database = await createTestDatabase()
  app = startTestRecords(database.client)
})
afterEach(() => database.close())

const search = async (query: string, more = {}) => app.ask(conversations.search, { query, ...more })
const found = async (query: string, more = {}) => (await search(query, more)).results.map(({ session }) => session.id)

test('sessions are found by title and by what was said, each with the passage', async () => {
  const { connection } = database
  addSession(connection, 'titled', { title: 'Fix the login page' })
  addSession(connection, 'both', { title: 'Login again', cleared_at: 5 })
  addSession(connection, 'said', { title: '修复数据库' })
  addSession(connection, 'old', { title: 'Login of old', status: 'archived' })
  addSession(connection, 'hidden', { title: 'Login hidden', hidden_at: 1 })
  // L, o, g, i and n stand here in this order, but not all at beginnings of words, so the title
  // must not match.
  addSession(connection, 'scattered', { title: 'Ask Leo about giving in' })
  // Said at 4 and cleared at 5, so only m1 may count for this session.
  addMessage(connection, 'both', 'gone', { content: 'the login is cleared away', created_at: 4 })
  addMessage(connection, 'both', 'm1', { content: JSON.stringify({ text: 'The login fails' }), created_at: 9 })
  addMessage(connection, 'said', 'm2', {
    role: 'assistant',
    content: `${'Much else. '.repeat(40)}用户无法登录，**logins** are refused. ${'And more. '.repeat(40)}`,
  })
  addMessage(connection, 'hidden', 'm3', { content: 'login' })

  expect(await found('login')).toEqual(['both', 'titled', 'said'])
  // Four sessions match now and only three fit, so the archived one must rank among the first
  // three.
  expect(await found('LOGIN', { includeArchived: true, limit: 3 })).toContain('old')
  expect(await found('登录')).toEqual(['said'])
  // F, l and p begin words of "Fix the login page", which makes scattered letters a match.
  expect(await found('flp')).toEqual(['titled'])
  expect(await found('100%')).toEqual([])

  const { results } = await search('login')
  expect(results[0]).toMatchObject({ matchKind: 'both', contentHit: { clientId: 'm1', snippet: 'The login fails' } })
  // The passage is cut on both sides, and the asterisks around the word are gone.
  expect(results[2]?.contentHit?.snippet).toMatch(/^\.\.\..*无法登录，logins are.*\.\.\.$/)
  await expect(search('  ')).rejects.toThrow('query is required')
})

test('the latest sessions of a project are found by its name, those in its worktrees too', async () => {
  const { connection } = database
  const add = (id: string, folder: string, updated_at: number, more = {}) =>
    addSession(connection, id, { title: id, workspace_kind: 'project', working_dir: folder, updated_at, ...more })
  add('Fix the menu', '/work/tea-shop', 1)
  add('Look at it', '/work/tea-shop/.marnu-worktrees/brisk-heron', 2)
  add('The shopping list', '/work/other', 3)
  add('named', '/work/x1', 4)
  // The folder x1 says nothing of a shop, so this session can be found by the alias only.
  connection.exec(
    "INSERT INTO project_aliases (project_key, alias, updated_at) VALUES ('local:/work/x1', 'My shop', 1)",
  )
  for (let index = 0; index < 9; index++) add(`${index}`, '/work/shopkeeper', -index)
  // "The shopping list" matches by its title. The five places for sessions of matching projects go
  // to the latest: named at 4, "Look at it" at 2, "Fix the menu" at 1, then 0 and 1 of the nine in
  // shopkeeper.
  expect(await found('shop')).toEqual(['The shopping list', 'named', 'Look at it', 'Fix the menu', '0', '1'])
  expect(await found('my shop')).toEqual(['named'])
  // Names of projects are not searched within a project, and no title there holds the word.
  expect(await found('shop', { filters: { workingDirs: ['/work/tea-shop'] } })).toEqual([])
})

test('an old session is found by its title, a worker of a team too, whatever newer titles share the letters', async () => {
  const { connection } = database
  addSession(connection, 'old', { title: 'Tea kettle', orca_role: 'worker' })
  // More than the 500 titles that are read at most. Each holds t, e and a in this order, so "Tea
  // kettle" gets among them only because titles that begin with the text are sorted first.
  for (let index = 0; index < 600; index++) {
    addSession(connection, `new ${index}`, { title: `Take the area ${index}`, updated_at: 9 })
  }
  expect(await found('tea')).toEqual(['old'])
})

test('a session that is full of the word hides no other', async () => {
  const { connection } = database
  addSession(connection, 'quiet')
  addSession(connection, 'loud')
  addMessage(connection, 'quiet', 'once', { content: 'parser' })
  connection.transaction(() => {
    for (let index = 0; index < 500; index++) addMessage(connection, 'loud', `m${index}`, { content: 'parser parser' })
  })()
  // Messages of loud can fill the first page of 200. The next page leaves loud out and so reaches
  // the one message of quiet.
  expect(await found('parser')).toEqual(['loud', 'quiet'])
  // Of the 500 messages that match, the result carries three.
  expect((await search('parser')).results[0]?.contentHits).toHaveLength(3)
})

test('a search can be narrowed to a project with its worktrees, an agent, a state and a time', async () => {
  const { connection } = database
  const now = Date.now()
  const day = 86_400_000
  const add = (id: string, columns: object, title = 'Untold') => {
    // All is 100 days old unless the columns say otherwise, so the search for the last week can
    // find a session only by its user_send_at.
    addSession(connection, id, { title, updated_at: now - 100 * day, ...columns })
    addMessage(connection, id, `in ${id}`, { content: 'the parser', created_at: now - 100 * day })
  }
  add('app', { working_dir: '/w/app/' })
  add('worktree', { working_dir: '/w/app/.marnu-worktrees/fix', agent_kind: 'pi' }, 'Parser')
  add('other', { working_dir: '/w/app2', user_send_at: now - 2 * day })
  add('old', { status: 'archived', working_dir: null })
  // The ranking doesn't matter here, so the ids are sorted. Archived sessions are always included,
  // yet a status among the filters outweighs that.
  const narrowed = async (filters: object) => (await found('parser', { filters, includeArchived: true })).sort()
  expect(await narrowed({})).toEqual(['app', 'old', 'other', 'worktree'])
  // The slash at the end of /w/app/ makes no difference, while /w/app2 only begins with the same
  // letters and is another project.
  expect(await narrowed({ workingDirs: ['/w/app'] })).toEqual(['app', 'worktree'])
  // Projects are compared as a whole, so a parent folder matches none of them, and the search ends
  // before it looks at messages.
  expect(await narrowed({ workingDirs: ['/w'] })).toEqual([])
  expect(await narrowed({ agentKind: 'pi' })).toEqual(['worktree'])
  expect(await narrowed({ status: 'archived' })).toEqual(['old'])
  expect(await narrowed({ lastActivity: 'week' })).toEqual(['other'])
  await expect(narrowed({ status: 'deleted' })).rejects.toThrow('filters.status')
})

test('every place of a text in one conversation is found, as its reader sees it', async () => {
  const { connection } = database
  addSession(connection, 's', { cleared_at: 5 })
  addMessage(connection, 's', 'cleared', { content: 'parser', created_at: 4 })
  // The two places in the text count, the name in the list of files does not.
  addMessage(connection, 's', 'asked', {
    content: JSON.stringify({ text: 'Parser, parser', files: ['parser'] }),
    created_at: 6,
  })
  // This and the next two are left out of a plain search: a tool result, a message marked
  // autoResume, and one that belongs to a tool use.
  addMessage(connection, 's', 'tool', { role: 'tool_result', content: 'parser', created_at: 6 })
  addMessage(connection, 's', 'goOn', { content: 'parser', created_at: 6, agent_meta: '{"autoResume":{"attempt":1}}' })
  addMessage(connection, 's', 'within', { content: 'parser', created_at: 6, agent_meta: '{"parentToolUseId":"t1"}' })
  // Two places count here. The address of the link and the language after the fence do not, and
  // neither the asterisks nor the double space keep "the parser" from being found.
  const answer = 'The **parser** and [the  parser](http://parser.example)\n```parser\nx\n```'
  addMessage(connection, 's', 'said', { role: 'assistant', content: answer, created_at: 7 })
  const find = (query: string, more = {}) => app.ask(conversations.find, 's', { query, ...more })
  expect(await find('the parser')).toEqual([{ clientId: 'said', count: 2 }])
  expect(await find('parser')).toEqual([
    { clientId: 'asked', count: 2 },
    { clientId: 'said', count: 2 },
  ])
  expect(await find('parser', { parentToolUseId: 't1' })).toEqual([{ clientId: 'within', count: 1 }])
})

test('sessions that end in an error are told until something follows it', async () => {
  const { connection } = database
  const failure = { role: 'error', content: '{"message":"x"}', created_at: 2 }
  for (const id of ['failed', 'went on', 'dismissed', 'cleared', 'old']) {
    addSession(connection, id, {
      cleared_at: id === 'cleared' ? 3 : null,
      status: id === 'old' ? 'archived' : 'active',
    })
    addMessage(connection, id, `before ${id}`, { created_at: 2 })
    const content = id === 'dismissed' ? '{"dismissed":1}' : failure.content
    addMessage(connection, id, `error ${id}`, { ...failure, content })
  }
  // It bears the same time as the error, so only the order in which they were added tells that it
  // follows.
  addMessage(connection, 'went on', 'next', { created_at: 2 })
  // Later than the error, but rewound, so the error is still the last thing that counts.
  addMessage(connection, 'failed', 'taken back', { created_at: 3, rewind_at: 4 })
  expect(await app.ask(sessions.errorTailPending)).toEqual([{ sessionId: 'failed', clientId: 'error failed' }])
})

test('who writes in an archived session has it back in the list', async () => {
  addSession(database.connection, 'old', { status: 'archived' })
  const input = { clientId: 'c', persistedContent: '{"text":"once more"}' } as QueuedAgentInput
  // Nobody asks for a status here: storing the input alone makes the session active and pushes the
  // patch.
  await app.records.inputRecords.persistUserInput('old', input)
  expect(await app.ask(sessions.get, 'old')).toMatchObject({ status: 'active' })
  expect(app.told(sessionsPush.onPatched.name)).toMatchObject([{ sessionId: 'old', patch: { status: 'active' } }])
})

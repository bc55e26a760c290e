import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/client'
import { createPullRequestRefs, extractPrRefs } from '.'

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  await database.client.exec(
    `INSERT INTO sessions (id, title, cleared_at, created_at, updated_at) VALUES ('s', 'x', 100, 0, 0)`,
  )
})
afterEach(() => database.close())

test('addresses of pull requests are found, each once', () => {
  const text = `See https://github.com/Acme/Tool.git/pull/7, (http://www.github.com/acme/tool/pull/7/files#diff)
    https://github.com/acme/tool/pull/0 https://github.com/acme/tool/pull/99999999999999999999
    https://github.com/acme/tool/issues/8 https://evil.com/github.com/a/b/pull/1x https://github.com/acme/other/pull/8.`
  expect(extractPrRefs(text).map(({ url }) => url)).toEqual([
    'https://github.com/acme/tool/pull/7',
    'https://github.com/acme/other/pull/8',
  ])
})

test('a session remembers what its messages mention, but nothing from before it was cleared', async () => {
  const changed: string[] = []
  const logger = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
  const refs = createPullRequestRefs({ db: () => database.client, logger, onRefsChanged: (id) => changed.push(id) })
  const message = (number: number, createdAt: number | string, role = 'assistant') => ({
    role,
    createdAt,
    content: `https://github.com/a/b/pull/${number}`,
  })
  await refs.recordPrRefsForMessage({ sessionId: 's', ...message(1, 100) })
  await refs.recordPrRefsForMessage({ sessionId: 's', ...message(2, 5000, 'thinking') })
  expect(changed).toEqual([])
  await refs.recordPrRefsForImportedMessages('s', [
    message(1, 50),
    message(1, 3000),
    message(1, new Date(2000).toISOString()),
  ])
  await refs.recordPrRefsForMessage({ sessionId: 's', ...message(3, 101) })
  expect(changed).toEqual(['s', 's'])
  const rows = await database.client.query(
    'SELECT pr_number AS number, first_seen_at AS first, last_seen_at AS last FROM session_pr_refs ORDER BY number',
  )
  expect(rows).toEqual([
    { number: 1, first: 2000, last: 3000 },
    { number: 3, first: expect.any(Number), last: expect.any(Number) },
  ])
})

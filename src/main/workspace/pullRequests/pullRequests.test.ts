/*
 * Tests the finding of pull request addresses in text, and the scan that remembers them per
 * session. The second runs against a new database for each test, with one session `s` that was
 * cleared at time 100.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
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
  // The first two addresses differ in case, `.git`, `www` and what follows the number, yet give
  // one result. Number 0, the twenty nines, the issue and `1x` give none.
  const text = `See https://github.com/Acme/Tool.git/pull/7, (http://www.github.com/acme/tool/pull/7/files#diff)
    https://github.com/acme/tool/pull/0 https://github.com/acme/tool/pull/99999999999999999999
    https://github.com/acme/tool/issues/8 https://evil.com/github.com/a/b/pull/1x https://github.com/acme/other/pull/8.`
  expect(extractPrRefs(text).map(({ url }) => url)).toEqual([
    'https://github.com/acme/tool/pull/7',
    'https://github.com/acme/other/pull/8',
  ])
})

test('a session remembers what its messages name, but nothing from before it was cleared', async () => {
  const { client } = database
  const changed: string[] = []
  const captureOwner = () => ({ db: client, isCurrent: () => true, push: () => {} })
  const refs = createPullRequestRefs({ captureOwner, onRefsChanged: (id) => changed.push(id) })
  const say = (id: string, createdAt: number, number: number, role = 'assistant') =>
    client.exec(
      `INSERT INTO messages (id, client_id, session_id, role, content, created_at) VALUES (?, ?, 's', ?, ?, ?)`,
      [id, id, role, `https://github.com/a/b/pull/${number}`, createdAt],
    )
  // Sent at exactly 100, so it isn't later than the clearing and doesn't count.
  await say('before', 100, 1)
  await say('thought', 5000, 2, 'thinking')
  await refs.scan('s')
  expect([changed, await refs.list()]).toEqual([[], []])

  await say('question', 6000, 3, 'user')
  await refs.scan('s')
  await say('answer', 6001, 4)
  await say('again', 6002, 3)
  // Starts again at the user's message of 6000 and finds 4 as new. The scan after it reads the
  // same messages, finds nothing new and reports no change.
  await refs.scan('s')
  await refs.scan('s')
  expect(changed).toEqual(['s', 's'])
  // Number 3 was named last at 6002 and number 4 at 6001, hence this order.
  expect((await refs.list()).map(({ prNumber }) => prNumber)).toEqual([3, 4])
})

/*
 * Walks through a session of 1000 messages with read_session, from the end to the beginning, as an
 * agent would. The database is a test one and the reading itself is the real function, so paging
 * and shortening are tested together. Tool rows lie between the messages and must not show up in
 * what is read.
 */
import { expect, test } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { readSaidPart } from '../../sessions/rows/said'
import { createHelperTools } from './index'

test('a long session is read to its beginning, part by part, and what is left out is said', async () => {
  const { client, close } = await createTestDatabase()
  await client.exec("INSERT INTO sessions (id, title, created_at, updated_at) VALUES ('s', 'Long', 1, 1)")
  // Most texts have about 250 characters, far more in sum than one part holds. Number 500 alone,
  // with 40,000, is longer than a whole part.
  const texts = Array.from({ length: 1000 }, (_, at) =>
    at === 500 ? 'x'.repeat(40_000) : `${at} ${'word '.repeat(50)}`,
  )
  for (const [at, text] of texts.entries()) {
    const say = (role: string, content: string) =>
      client.exec(
        'INSERT INTO messages (id, client_id, session_id, role, content, created_at) VALUES (?, ?, ?, ?, ?, ?)',
        [...[`${role}${at}`, `${role}${at}`, 's', role, content, at + 1]],
      )
    await say(at % 2 ? 'assistant' : 'user', text)
    await say('tool_use', '{}')
  }
  const { registry } = createHelperTools({
    captureOwner: () => ({ db: client, isCurrent: () => true, push: () => {} }),
    readSaid: (owner: { db: typeof client }, id: string, part: { maxChars: number }) =>
      readSaidPart(owner.db, id, part),
  } as never)
  const read: string[] = []
  for (let before: number | undefined; before !== 0; ) {
    const args = { session_id: 's', ...(before !== undefined && { before }) }
    const { content } = await registry.call('read_session', args, { agentKind: 'pi', workingDir: '/' })
    const { first, messages } = JSON.parse(content[0]?.type === 'text' ? content[0].text : '')
    // A part without messages would make no progress, so it fails here instead of looping on.
    expect(messages.length).toBeGreaterThan(0)
    // Parts come from the end backwards, so each goes in front of what was read before.
    read.unshift(...messages.map(({ text }: { text: string }) => text))
    before = first as number
  }
  expect(read).toHaveLength(1000)
  expect(read[0]).toContain('0 word')
  // 40,000 characters less the 30,000 that are kept leaves 10,000, and the note at the end must
  // say so.
  expect(read[500]?.slice(-60)).toContain('10000 more characters are left out')
  close()
})

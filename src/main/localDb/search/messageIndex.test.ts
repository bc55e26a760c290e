/*
 * Changes messages through plain SQL, in a new database for each test, and looks at what the
 * triggers leave in the full-text index. One reader takes the index rows with their numbers, the
 * other the message ids in the table that hands those numbers out, so a difference between the two
 * shows.
 */
import type { Database } from 'better-sqlite3'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addMessage, addSession } from '../schema/testRows'
import { createTestDatabase } from '../testing/testDatabase'
import { cjkFtsTempTriggersInstalled, ensureCjkFtsTempTriggersInstalled, rebuildFts } from './messageIndex'

let connection: Database
beforeEach(async () => {
  connection = (await createTestDatabase()).connection
  addSession(connection, 's')
})
afterEach(() => connection.close())

const indexed = () =>
  connection.prepare('SELECT rowid, message_id, session_id, role, content FROM messages_fts ORDER BY rowid').raw().all()
const mapped = () => connection.prepare('SELECT message_id FROM messages_fts_rows ORDER BY fts_rowid').pluck().all()

test('the index follows every change of a message', () => {
  addMessage(connection, 's', 'hidden', { rewind_at: 5 })
  addMessage(connection, 's', 'tool', { role: 'tool_result' })
  expect(mapped()).toEqual([])

  addMessage(connection, 's', 'm', { role: 'assistant', content: '你好' })
  addMessage(connection, 's', 'next')
  // The two messages before it took no number, so 'm' gets row 1.
  const row = [1, 'm', 's', 'assistant', '你 好']
  expect(indexed()[0]).toEqual(row)

  connection.exec("UPDATE messages SET rewind_at = 9 WHERE id = 'm'")
  // Only 'next' is left in the index, but 'm' keeps its entry in messages_fts_rows; that is why it
  // comes back under number 1 below.
  expect(indexed()).toHaveLength(1)
  connection.exec("UPDATE messages SET rewind_at = NULL WHERE id = 'm'")
  expect(indexed()[0]).toEqual(row)

  connection.exec("UPDATE messages SET id = 'renamed' WHERE id = 'm'")
  expect(indexed()[0]).toEqual([1, 'renamed', 's', 'assistant', '你 好'])

  connection.exec("DELETE FROM messages WHERE id = 'renamed'")
  // The stored delete trigger removes the entry as well, not just the index row.
  expect(mapped()).toEqual(['next'])
  expect(indexed()).toHaveLength(1)
})

test('a rebuild makes the index that the triggers keep', () => {
  addMessage(connection, 's', 'a', { content: JSON.stringify({ text: '第一行\nsecond line' }) })
  addMessage(connection, 's', 'b', {
    role: 'ask_user',
    content: JSON.stringify({ questions: [{ question: 'Go on?' }] }),
  })
  addMessage(connection, 's', 'c', { role: 'thinking' })
  const kept = indexed()
  expect(kept).toHaveLength(2)
  rebuildFts(connection)
  // The row numbers are compared too: after messages_fts_rows is emptied, the count has to start
  // at 1 again.
  expect(indexed()).toEqual(kept)
})

test('triggers that a pragma dropped come back', () => {
  connection.pragma('temp_store = FILE')
  expect(cjkFtsTempTriggersInstalled(connection)).toBe(false)
  ensureCjkFtsTempTriggersInstalled(connection)
  // Installing the triggers indexes no message that exists already, so this one is added
  // afterwards.
  addMessage(connection, 's', 'm')
  expect(indexed()).toHaveLength(1)
})

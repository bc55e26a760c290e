/*
 * Checks against a test database that a summary after an overflow error counts as new room, unless
 * its trigger says that nothing was compacted.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { OwnerWork } from '../../foundation/ownerWork'
import { addMessage, addSession } from '../../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { isContextFull, readConversationEnd } from './conversationEnd'

let database: TestDatabase
let owner: OwnerWork
beforeEach(async () => {
  database = await createTestDatabase()
  addSession(database.connection, 's1')
  owner = { db: database.client, isCurrent: () => true, push() {} }
})
afterEach(() => database.close())

test.each([
  ['auto', false],
  ['not-compacted', true],
])('after a full context, a summary with the trigger %s leaves it full: %s', async (trigger, isFull) => {
  const error = JSON.stringify({ message: 'prompt is too long: 210000 tokens > 200000 maximum' })
  addMessage(database.connection, 's1', 'e', { role: 'error', content: error, created_at: 1 })
  const line = JSON.stringify({ trigger })
  // Newer than the error, so it would be the latest row in both cases if the query didn't pass
  // over one trigger.
  addMessage(database.connection, 's1', 'c', { role: 'compact_boundary', content: line, created_at: 2 })
  // needsFreshContext is left out, so only the error row can make the context full.
  expect(isContextFull(await readConversationEnd(owner, 's1'), { clientId: 'u' })).toBe(isFull)
})

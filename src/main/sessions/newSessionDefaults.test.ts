/*
 * Checks which model a session gets when its request names none, with four earlier sessions in the
 * database. The sessions of the worker and the scheduler are newer than the user's own choice and
 * have to be passed over, while the oldest one must lose to it.
 */
import type { ProviderView } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { newSessionDefaults } from './newSessionDefaults'

let database: TestDatabase
beforeEach(async () => {
  database = await createTestDatabase()
  addSession(database.connection, 'old', { agent_kind: 'codex', model: 'gone', created_at: 1 })
  const chosen = { agent_kind: 'codex', model: 'b', provider_id: 'second', effort: 'high', created_at: 2 }
  addSession(database.connection, 'chosen', chosen)
  addSession(database.connection, 'worker', { ...chosen, model: 'a', orca_role: 'worker', created_at: 3 })
  addSession(database.connection, 'scheduled', { ...chosen, model: 'a', source: 'scheduler', created_at: 4 })
})
afterEach(() => database.close())

function provider(id: string, models: readonly string[]): ProviderView {
  const efforts = ['low', 'high'] as const
  // The default effort is low and the stored choice has high, so the effort in a result tells a
  // kept choice from a proposal.
  const codex = models.map((name, sortOrder) => ({ id: name, name, efforts, defaultEffort: 'low' as const, sortOrder }))
  const about = { id, name: id, source: 'builtin', auth: { method: 'apiKey' }, routing: {} } as const
  return { ...about, agents: ['codex'], connected: true, suspended: false, models: { codex } }
}

// In the second case only the first provider has b, which keeps the effort high. In the third b is
// hidden there and the second provider has just a, so a is proposed with its default effort.
test.each([
  ['the last choice of the user', ['a', 'b'], {}, {}, { model: 'b', providerId: 'second', effort: 'high' }],
  ['from whoever still offers it', [], {}, {}, { model: 'b', providerId: 'first', effort: 'high' }],
  ['else a proposal', ['a'], { 'codex:first:b': false }, {}, { model: 'a', providerId: 'first', effort: 'low' }],
  ['of the wanted provider', ['c'], {}, { providerId: 'second' }, { model: 'c', providerId: 'second', effort: 'low' }],
])('a session without a model begins with %s', async (_, second, visibility, wanted, expected) => {
  const providers = [provider('first', ['a', 'b']), provider('second', second)]
  const request = { agentKind: 'codex', effort: null, ...wanted } as const
  expect(await newSessionDefaults(database.client, request, { providers, visibility })).toMatchObject(expected)
  // Without providers the stored choice does not help: nobody offers it.
  expect(await newSessionDefaults(database.client, request, { providers: [], visibility })).toBeNull()
})

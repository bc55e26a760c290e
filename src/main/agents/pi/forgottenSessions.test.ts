/*
 * Checks which record files are left after forgetSession, with real files and one SQLite database
 * per owner in a fresh home. findUsedConversations is called with that home, so a session deleted
 * through an owner can count at the next call. The steps build on each other: each changes
 * sessions or files, forgets one conversation and compares the whole folder.
 */
import fs from 'node:fs'
import path from 'node:path'
import Sqlite from 'better-sqlite3'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import type { ModelServer } from '../../../../e2e/support/modelServer'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { findUsedConversations } from '../../localDb/usedConversations'
import { startTestPi } from './testing'

async function createOwner(folder: string, name: string) {
  const { connection, close } = await createTestDatabase()
  const file = path.join(folder, `marnu-${name}.db`)
  // VACUUM INTO writes a complete copy, schema included, and fails on a file that already has
  // content, so each owner needs a name of its own.
  connection.prepare('VACUUM INTO ?').run(file)
  close()
  const database = new Sqlite(file)
  const add = database.prepare(
    "INSERT INTO sessions (id, title, status, sdk_session_id, created_at, updated_at) VALUES (?, '', 'active', ?, 0, 0)",
  )
  return {
    addSession: (id: string, sdkSessionId: string | null) => add.run(id, sdkSessionId),
    addSwitch: (sessionId: string, fromSdkSessionId: string) =>
      database
        .prepare(
          `INSERT INTO messages (id, session_id, client_id, role, content, created_at)
           VALUES ('m', ?, 'm', 'agent_switch', ?, 0)`,
        )
        .run(sessionId, JSON.stringify({ fromAgentKind: 'pi', fromSdkSessionId })),
    delete: (id: string) => database.prepare("UPDATE sessions SET status = 'deleted' WHERE id = ?").run(id),
  }
}

it('removes the records that no session of any owner can go on with', async () => {
  const home = freshHome()
  const records = path.join(home, 'data/pi/sessions')
  fs.mkdirSync(records, { recursive: true })
  const write = (id: string, ageDays = 0) => {
    const file = path.join(records, `2026-05-01_${id}.jsonl`)
    fs.writeFileSync(file, '{}\n')
    // Age 0 gives a time one second back, and 30 days gives 2,592,001 seconds back.
    const time = Date.now() / 1000 - ageDays * 24 * 60 * 60 - 1
    fs.utimesSync(file, time, time)
  }
  const left = () => fs.readdirSync(records).map((name) => name.slice('2026-05-01_'.length, -'.jsonl'.length))
  for (const id of ['shared', 'own', 'just-begun']) write(id)
  for (const id of ['cleared', 'of-an-earlier-agent', 'resting']) write(id, 30)
  const [one, two] = [await createOwner(home, 'local'), await createOwner(home, 'somebody')]
  one.addSession('pi-1', 'shared')
  two.addSession('pi-1', 'shared')
  two.addSession('other', 'resting')
  one.addSession('switched', null)
  one.addSwitch('switched', 'of-an-earlier-agent')
  one.addSession('mine', 'own')
  const { adapter } = startTestPi(home, { url: '' } as ModelServer, {
    usedConversations: async () => findUsedConversations(home),
  })

  // The other owner's 'pi-1' still holds 'shared', so it stays. Of the two that no session names,
  // 'cleared' goes at 30 days and 'just-begun' stays.
  one.delete('pi-1')
  await adapter.forgetSession?.('pi-1', 'shared')
  expect(left()).toEqual(['just-begun', 'of-an-earlier-agent', 'own', 'resting', 'shared'])
  for (const id of ['mine', 'switched']) one.delete(id)
  // While this file lies beside the databases, 'of-an-earlier-agent' stays although its session is
  // deleted. Only 'own', which the call names, goes.
  fs.writeFileSync(path.join(home, 'marnu-local.db.corrupt-2026'), '')
  await adapter.forgetSession?.('mine', 'own')
  expect(left()).toEqual(['just-begun', 'of-an-earlier-agent', 'resting', 'shared'])
  fs.rmSync(path.join(home, 'marnu-local.db.corrupt-2026'))
  // Now nobody holds 'shared'. 'resting' is as old as the removed ones, but the session 'other'
  // still names it.
  two.delete('pi-1')
  await adapter.forgetSession?.('pi-1', 'shared')
  expect(left()).toEqual(['just-begun', 'resting'])
  await adapter.dispose?.()
})

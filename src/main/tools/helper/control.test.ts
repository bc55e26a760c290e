import { expect, test } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { createHelperTools } from './index'

test('a lead stops its own workers unasked, and any other session only with the consent of the user', async () => {
  const { client, close } = await createTestDatabase()
  for (const id of ['lead', 'worker', 'other', 'former']) {
    await client.exec(
      "INSERT INTO sessions (id, title, permission_mode, created_at, updated_at) VALUES (?, ?, 'ask', 1, 1)",
      [id, id],
    )
  }
  // The row of 'former' still says running. Only the ended status of its team makes it a stranger
  // to the lead.
  for (const [team, status, worker] of [
    ['t1', 'active', 'worker'],
    ['t2', 'ended', 'former'],
  ]) {
    await client.exec(
      "INSERT INTO orca_teams (id, lead_session_id, status, created_at, updated_at) VALUES (?, 'lead', ?, 1, 1)",
      [team, status],
    )
    await client.exec(
      "INSERT INTO orca_workers (id, team_id, session_id, status, created_at, updated_at) VALUES (?, ?, ?, 'running', 1, 1)",
      [worker, team, worker],
    )
  }
  const asked: unknown[] = []
  const stopped: string[] = []
  const { registry } = createHelperTools({
    captureOwner: () => ({ db: client, isCurrent: () => true, push: () => {} }),
    rightsOf: () => undefined,
    questions: {
      ask: async (_: string, { input }: { input: { session: string } }) => {
        asked.push(input.session)
        // Only 'other' is denied. The question carries the title, which equals the id in these
        // rows.
        return { kind: 'permission', behavior: input.session === 'other' ? 'deny' : 'allow' }
      },
    },
    isWorking: () => true,
    stopTurn: async (id: string) => {
      stopped.push(id)
      return { ok: true, status: 'requested' }
    },
  } as never)
  const caller = { sessionId: 'lead', agentKind: 'pi', workingDir: '/' } as const
  for (const id of ['worker', 'other', 'former']) await registry.call('stop_session_turn', { session_id: id }, caller)
  // 'worker' is stopped without a question, 'other' is asked about and left alone, 'former' is
  // asked about and then stopped.
  expect({ asked, stopped }).toEqual({ asked: ['other', 'former'], stopped: ['worker', 'former'] })
  await close()
})

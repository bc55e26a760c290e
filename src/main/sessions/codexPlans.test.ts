/*
 * Plays events into one instance of the plan keeper, opens a second on the same database as a
 * restarted app would, and checks what that one tells Codex. The note has to stay the same until
 * an answer arrives and be gone after it.
 */
import type { AgentEvent } from '@marnu/maker-shared/agentEvents'
import { expect, onTestFinished, test } from 'vitest'
import { createTestDatabase } from '../localDb/testing/testDatabase'
import { createCodexPlans } from './codexPlans'

/**
 * Called with 'a', 'completed', 'pending' it gives the id plan:a and two steps, of which step 2 is
 * open. Without statuses the plan is empty, which takes it back.
 */
const plan = (turnId: string, ...statuses: readonly string[]) =>
  ({
    type: 'tool_use',
    source: 'codex',
    data: {
      toolUseId: `plan:${turnId}`,
      toolName: 'update_plan',
      input: { plan: statuses.map((status, index) => ({ step: `step ${index + 1}`, status })) },
    },
  }) as AgentEvent
const end = (status: 'completed' | 'cancelled') => ({ type: 'done', source: 'codex', data: { status } }) as AgentEvent

async function start() {
  const database = await createTestDatabase()
  onTestFinished(database.close)
  // The row must exist with this agent kind, since the plan is written by an UPDATE that asks for
  // it.
  const insert = "INSERT INTO sessions (id, title, agent_kind, created_at, updated_at) VALUES ('s', '', 'codex', 1, 1)"
  await database.client.exec(insert)
  // Each start of the app finds what the one before has kept.
  return () => createCodexPlans(() => ({ db: database.client, isCurrent: () => true, push: () => {} }))
}

const answer = { type: 'text', source: 'codex', data: { text: 'ok' } } as AgentEvent

test.each([
  { name: 'all done', events: [plan('a', 'completed'), end('completed')], told: /are done/ },
  { name: 'a step open', events: [plan('a', 'completed', 'pending'), end('completed')], told: /1 of 2.*\n- step 2\n/ },
  { name: 'the app ended', events: [plan('a', 'inProgress')], told: /1 of 1/ },
  { name: 'taken back', events: [plan('a', 'pending'), plan('a'), end('completed')], told: undefined },
  {
    name: 'the newest counts',
    events: [plan('a', 'pending'), end('cancelled'), plan('b', 'completed'), end('completed')],
    told: /are done/,
  },
])('Codex hears of its last plan until it has answered: $name', async ({ events, told }) => {
  const open = await start()
  const first = open()
  for (const event of events) first.noteEvent('s', event)
  // noteEvent returns before its writes are done, and the second instance has a queue of its own,
  // so the writes get time to land.
  await new Promise((resolve) => setTimeout(resolve, 20))
  const second = open()
  const note = await second.tellBeforeInput('s')
  if (told) expect(note).toMatch(told)
  else expect(note).toBe(null)
  // The message may not have arrived.
  expect(await second.tellBeforeInput('s')).toBe(note)
  second.noteEvent('s', answer)
  expect(await second.tellBeforeInput('s')).toBe(null)
})

import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { currentPlan } from './rows'

const message = (role: string, content: object): SessionMessage => ({
  clientId: crypto.randomUUID(),
  role,
  content: JSON.stringify(content),
  createdAt: '2026-01-01T00:00:00Z',
})
const plan = (...statuses: string[]) => {
  const todos = statuses.map((status, index) => ({ content: `step ${index + 1}`, status }))
  return message('tool_use', { toolName: 'TodoWrite', input: { todos } })
}
const said = message('user', { text: 'and be quick' })

test.each([
  ['stands while the user says more', [plan('completed', 'pending'), said], 2],
  ['is over when it is done', [plan('pending'), plan('completed'), said], undefined],
  ['is forgotten with all else', [plan('pending'), message('compact_boundary', { trigger: 'clear' })], undefined],
  ['outlives a summary', [plan('pending'), message('compact_boundary', { trigger: 'auto' })], 1],
])('a plan %s', (_, messages, steps) => {
  expect(currentPlan(messages)?.length).toBe(steps)
})

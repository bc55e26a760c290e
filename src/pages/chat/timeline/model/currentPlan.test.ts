/*
 * Checks which plan a list of messages leaves in force, and what has to be fetched before that
 * plan can be known. Small builders make the messages with JSON content, as the code under test
 * reads it, and each table row puts a few of them in order.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { currentPlan, missingOfPlan } from './currentPlan'

const message = (role: string, content: object): SessionMessage => ({
  clientId: crypto.randomUUID(),
  role,
  content: JSON.stringify(content),
  createdAt: '2026-01-01T00:00:00Z',
})
/**
 * plan('completed', 'pending') states two steps, "step 1" done and "step 2" open.
 */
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
  // No plan is null, whose optional length is undefined; that is what the rows without a plan
  // expect.
  expect(currentPlan(messages)?.length).toBe(steps)
})

const call = (toolName: string, input: object, toolUseId = '') => ({
  ...message('tool_use', { toolName, input, toolUseId }),
  toolUseId,
})
const result = (toolUseId: string, content: string) => ({ ...message('tool_result', {}), toolUseId, content })
/**
 * Names task 2 without the call that made it, so alone it leaves the tasks unknown.
 */
const update = call('TaskUpdate', { taskId: '2', status: 'completed' })
/**
 * The shared id 'l' ties the answer to its call.
 */
const list = [call('TaskList', {}, 'l'), result('l', '#2 [pending] Write tests')]

test.each([
  ['a plan that is stated as a whole', [plan('pending'), said], undefined],
  ['a conversation without a plan', [said], 'plan'],
  ['a change of a task that was made earlier', [update], 'tasks'],
  ['a list of the tasks before the change', [...list, update], undefined],
  ['a conversation that began anew', [message('compact_boundary', { trigger: 'clear' }), said], undefined],
])('the plan behind %s', (_, messages, missing) => {
  expect(missingOfPlan(messages)).toBe(missing)
})

test('the list of the tasks is read as a whole', () => {
  const [asked, answer] = list
  if (!asked || !answer) throw new Error('there is no list')
  // A `fullLength` marks the result as one to fetch whole, so its client id comes back instead of
  // undefined.
  expect(missingOfPlan([asked, { ...answer, fullLength: 900 }])).toEqual({ resultId: answer.clientId })
})

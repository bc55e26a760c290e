/*
 * Checks both ways a plan is read: from one call that states the whole list, and from a run of
 * single task calls that tasksAfter replays in order. Entries are flattened to "content status"
 * strings, so one comparison covers both fields.
 */
import { expect, test } from 'vitest'
import { extractPlanTodos, isExplicitPlanClear } from './plans'
import { type TaskCall, tasksAfter } from './taskPlans'

test.each([
  ['TodoWrite', { todos: [{ content: 5, status: 'done' }, null] }, ['5 completed']],
  ['update_plan', { plan: [{ step: ' Read ', status: 'in-progress' }, { step: '' }] }, ['Read in_progress']],
  ['update_plan', { items: [], text: '- [ ] Read\n\n2. Write' }, ['Read in_progress', 'Write pending']],
  ['update_plan', { items: [] }, undefined],
  ['Read', { todos: [{ content: 'a' }] }, undefined],
])('the plan of %s %j', (tool, input, expected) => {
  expect(extractPlanTodos(tool, input)?.map(({ content, status }) => `${content} ${status}`)).toEqual(expected)
})

test('an empty list gives the plan up', () => {
  expect(isExplicitPlanClear('TodoWrite', { todos: [] })).toBe(true)
  expect(isExplicitPlanClear('update_plan', { plan: [{ step: 'a' }] })).toBe(false)
})

test('single tasks make up a plan', () => {
  const create = (id: number, subject: string): TaskCall => ({
    toolName: 'TaskCreate',
    input: { subject },
    result: `Task #${id} created successfully: ${subject}`,
  })
  const update = (taskId: string, status: string): TaskCall => ({
    toolName: 'TaskUpdate',
    input: { taskId, status },
    result: `Updated task #${taskId} status`,
  })
  const list = (result: string): TaskCall => ({ toolName: 'TaskList', input: {}, result })
  const after = (...calls: TaskCall[]) => tasksAfter(calls).map(({ content, status }) => `${content} ${status}`)
  const both = [create(1, 'Read'), create(2, 'Write')]
  // The update of task 9 changes nothing, as no call created that task.
  expect(after(...both, update('1', 'completed'), update('9', 'completed'))).toEqual([
    'Read completed',
    'Write pending',
  ])
  // Once task 1 is deleted and task 2 completed, nothing is open, so task 3 begins a new plan
  // without the finished Write.
  expect(after(...both, update('1', 'deleted'), update('2', 'completed'), create(3, 'Rest'))).toEqual(['Rest pending'])
  // A listing replaces what was known before. The blocked-by note is cut while [it] stays in the
  // subject, and the line with empty status brackets is skipped.
  expect(after(create(1, 'Old'), list('#2 [in_progress] Write [it] [blocked by #1]\n#3 [] x'))).toEqual([
    'Write [it] in_progress',
  ])
  // Unreadable output leaves the plan as it was; only the explicit "No tasks found" empties it.
  expect(after(create(1, 'Old'), list('the tool failed'))).toEqual(['Old pending'])
  expect(after(create(1, 'Old'), list('No tasks found'))).toEqual([])
  const record = { tasks: [{ id: 4, subject: 'Test', status: 'in_progress' }] }
  expect(after(list(JSON.stringify(record)))).toEqual(['Test in_progress'])
})

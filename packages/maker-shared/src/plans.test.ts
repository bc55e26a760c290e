import { expect, test } from 'vitest'
import { extractPlanTodos, isExplicitPlanClear } from './plans'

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

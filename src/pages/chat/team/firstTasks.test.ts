/*
 * Checks that stored first tasks are filtered by shape, state and age, and that a worker's text
 * joins task and pending input only when neither is blank.
 */
import { expect, test } from 'vitest'
import { composeWorkerTask, parseFirstTasks } from './firstTasks'

test('a task that was not sent is kept for a week, and what is no task is none', () => {
  const entry = { task: 'Run the checks', workerSessionId: 'w', state: 'uncertain', createdAt: 1000 }
  const stored = { lead: entry, other: { ...entry, state: 'sent' }, broken: 3, empty: { ...entry, task: '' } }
  expect(parseFirstTasks(stored, 2000)).toEqual({ lead: entry })
  // Eight days less one second after createdAt is past the week allowed, so even the valid entry
  // goes.
  expect(parseFirstTasks(stored, 8 * 24 * 60 * 60_000)).toEqual({})
  expect(parseFirstTasks('x')).toEqual({})
})

test.each([
  [' ', 'pending', ''],
  [' Do it ', ' ', 'Do it'],
  ['Do it', ' and then? ', expect.stringMatching(/^Do it\n\nPending Lead input:\n.*\nand then\?$/)],
])('of the task "%s" and the input "%s" a worker is told so much', (task, pending, told) => {
  expect(composeWorkerTask(task, pending)).toEqual(told)
})

/*
 * Takes one list of ready steps through its whole life, with a mock logger to catch the failure.
 */
import { expect, test, vi } from 'vitest'
import { createReadySteps } from './readySteps'

test('steps run once and in order, past one that fails, and late ones at once', async () => {
  const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }
  const steps = createReadySteps(log)
  const order: string[] = []
  steps.add('first', async () => {
    await Promise.resolve()
    order.push('first')
  })
  steps.add('broken', () => {
    throw new Error('no')
  })
  const stop = steps.add('left', () => void order.push('left'))
  steps.add('second', () => void order.push('second'))
  stop()
  // The first call has left the `before` state when the second comes, so that one returns without
  // running anything.
  await Promise.all([steps.run(), steps.run()])
  steps.add('late', () => void order.push('late'))
  expect(order).toEqual(['first', 'second', 'late'])
  expect(log.error).toHaveBeenCalledWith('ready step failed: broken', { error: 'no' })
})

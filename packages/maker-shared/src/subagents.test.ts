/*
 * Covers how the result of a spawning call is told apart from a mere launch receipt, and how the
 * state of a task follows from its latest update, that result and the signs beside it.
 */
import { expect, test } from 'vitest'
import { deriveAgentTaskStatus, subagentSpawnResultIndicatesRunning } from './subagents'

/**
 * Has the lines starting with "agentId: " and "The agent is working in the background." that must
 * both be there once more than the bare first sentence is given.
 */
const launched = `Async agent launched successfully. (This tool result is internal metadata.)
agentId: a792 (internal ID)
The agent is working in the background. You will be notified.`

test.each([
  ['Agent', launched, true],
  ['Task', 'Async agent launched successfully.', true],
  ['Agent', 'Async agent launched successfully. That is what the log says.', false],
  ['Bash', launched, false],
  ['collab:spawnAgent', 'agent: a1\nstatus: in_progress ', true],
  ['collab:spawnAgent', 'status: in progress of being closed', false],
])('%s that answers "%s" has only begun: %s', (toolName, result, isRunning) => {
  expect(subagentSpawnResultIndicatesRunning(toolName, result)).toBe(isRunning)
})

// A noted end outranks everything, and a result completes a running task unless it is a receipt.
test.each([
  [undefined, undefined, {}, 'running'],
  ['running', 'a receipt', { resultIsLaunchReceipt: true }, 'running'],
  ['running', 'the answer', {}, 'completed'],
  [undefined, 'not allowed', { resultIsError: true }, 'failed'],
  ['killed', 'a receipt', { resultIsLaunchReceipt: true }, 'stopped'],
  ['running', undefined, { persistedStatus: 'failed' }, 'failed'],
] as const)('a task that is "%s" with the result "%s" and %j', (update, result, signs, status) => {
  expect(deriveAgentTaskStatus(update, result, signs)).toBe(status)
})

/*
 * Checks that `stopAll` also catches a subagent reported after it, until `beginTurn` lifts that.
 */
import { expect, it, vi } from 'vitest'
import { CodexSubagents } from './subagents'

it('a subagent that is only just being begun stops with the others, and one of the next turn does not', () => {
  const leave = vi.fn(async () => {})
  const subagents = new CodexSubagents({
    emit: () => {},
    providerOf: () => undefined,
    usesOwnLogin: () => false,
    onChildThread: () => {},
    interrupt: async () => {},
    leave,
    goOn: async () => 'begun',
    tellAgent: () => {},
  })
  const begin = (agentThreadId: string) =>
    subagents.observe({ type: 'subAgentActivity', id: `call-${agentThreadId}`, kind: 'started', agentThreadId }, 'main')
  // Needs no await: the flag is set synchronously, and `observe` calls `leave` for `late` before
  // it returns, so the calls can be compared at once.
  void subagents.stopAll()
  begin('late')
  subagents.beginTurn()
  begin('next')
  expect(leave.mock.calls).toEqual([['late', { isWorking: true }]])
  expect(subagents.isWorking).toBe(true)
})

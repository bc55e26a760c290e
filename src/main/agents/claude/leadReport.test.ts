/*
 * Checks that `leadReportGuard` denies `send_to_lead` only when the call carries an `agent_id`,
 * and lets another tool name through even then.
 */
import { expect, test } from 'vitest'
import { leadReportGuard } from './toolGuards'

const tool_name = 'mcp__marnu_helper__call_tool'

// All rows share one outer tool name, so the decision must come from the inner `name` together
// with `agent_id`.
test.each([
  ['the worker itself', { tool_name, tool_input: { name: 'send_to_lead' } }, undefined],
  ['a subagent', { tool_name, tool_input: { name: 'send_to_lead' }, agent_id: 'a' }, 'deny'],
  [
    'a subagent that asks for something else',
    { tool_name, tool_input: { name: 'read_session' }, agent_id: 'a' },
    undefined,
  ],
])('of the reports to a lead that of %s gets: %s', async (_, call, decision) => {
  const signal = new AbortController().signal
  const answer = await leadReportGuard({ hook_event_name: 'PreToolUse', ...call } as never, undefined, { signal })
  expect(answer).toEqual(
    decision ? { hookSpecificOutput: expect.objectContaining({ permissionDecision: decision }) } : {},
  )
})

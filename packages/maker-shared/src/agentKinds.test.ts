/*
 * Takes each agent kind through its stored form and back, and checks that the parser accepts that
 * form too.
 */
import { expect, test } from 'vitest'
import { AGENT_KINDS, fromStoredAgentKind, parseAgentKind, toStoredAgentKind } from './agentKinds'

test('every kind survives the way into the database and back', () => {
  for (const kind of AGENT_KINDS) {
    expect(fromStoredAgentKind(toStoredAgentKind(kind))).toBe(kind)
    expect(parseAgentKind(toStoredAgentKind(kind))).toBe(kind)
  }
  expect(parseAgentKind('claude')).toBeNull()
})

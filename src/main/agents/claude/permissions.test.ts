/*
 * Puts one tool call for each row through the permission answers and compares what the user is
 * offered to allow with the expected words. The resolver records the request and denies it, and
 * the answer that goes back to Claude Code is not looked at. The offered rules and folders are
 * then flattened into one list of words.
 */
import type { PermissionUpdate } from '@anthropic-ai/claude-agent-sdk'
import type { InteractionRequest } from '@marnu/maker-shared/interactions'
import { expect, it } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { PendingInteractions } from '../shared/pendingInteractions'
import { leaveToUser } from '../shared/reviewedQuestions'
import { createPermissionAnswers } from './permissions'

const bashRules = (...contents: string[]): PermissionUpdate => ({
  type: 'addRules',
  rules: contents.map((ruleContent) => ({ toolName: 'Bash', ruleContent })),
  behavior: 'allow',
  destination: 'localSettings',
})
const inFolder = (folder: string): PermissionUpdate => ({
  type: 'addDirectories',
  directories: [folder],
  destination: 'session',
})
const edits: PermissionUpdate = { type: 'setMode', mode: 'acceptEdits', destination: 'session' }

// What Claude Code 2.1 proposes, and what "always" then means.
it.each([
  ['touch a', [bashRules('touch a *'), inFolder('/work'), edits], ['Bash touch a']],
  ['touch ../b/a', [bashRules('touch ../b/a'), inFolder('/b'), edits], ['Bash touch ../b/a', '/b']],
  ['touch a && npm test -- b', [bashRules('touch a *', 'npm test *')], ['Bash touch a', 'Bash npm test *']],
  ['cat a | sh', [bashRules('cat a *'), bashRules('sh')], []],
  ['python3 x.py', [bashRules('python3 x.py')], []],
  [undefined, [edits], ['Edit //work/**']],
])('allows for good no more than was asked: %s', async (command, suggestions, expected) => {
  const interactions = new PendingInteractions({ log: createLogger('test'), onDismissed: () => {} })
  const asked: InteractionRequest[] = []
  interactions.setResolver(async (request) => {
    asked.push(request)
    // A denial ends the call right after the question, so keepGrants is not reached.
    return { kind: 'permission', behavior: 'deny' }
  })
  const answer = createPermissionAnswers({
    interactions,
    mode: () => 'ask',
    review: leaveToUser,
    trust: () => 'own',
    note: () => {},
    describeCall: () => ({
      ...{ sessionId: 's', agentKind: 'claude-code', workingDir: '/work', writableDirs: [], extraDirs: [], cwd: null },
    }),
    // With "auto-approve" nobody would be asked, and "prompt-each-time" would leave the request
    // without suggestions.
    mcpPolicy: () => 'prompt',
    modeAfterPlan: () => 'default',
    onPlanApproved: () => {},
    keepsGrants: () => true,
    keepGrants: async () => [],
    workingDir: '/work',
  })
  const input = command === undefined ? { file_path: '/work/a' } : { command }
  const { signal } = new AbortController()
  await answer(command === undefined ? 'Edit' : 'Bash', input, {
    signal,
    suggestions,
    toolUseID: 'call',
    requestId: 'r',
  })
  // A request with nothing to offer has no suggestions field at all, as for a command that runs an
  // interpreter.
  const offered = asked.flatMap((request) => (request.kind === 'permission' && request.suggestions) || [])
  const words = offered.flatMap(({ rules = [], directories = [] }) => [
    ...rules.map(({ toolName, ruleContent }) => `${toolName} ${ruleContent}`),
    ...(directories as string[]),
  ])
  // In "touch a && npm test -- b" the rule "touch a *" shrinks to "touch a", which is a whole part
  // of the line. "npm test" is not, so its rule keeps the star.
  expect(words).toEqual(expected)
})

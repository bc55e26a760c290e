import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { parseClaudeCliLoginStatus } from './login'
import { resolveReviewReadToolInput, within } from './toolGuards'

it('lets no pattern lead a review out of its folder', async () => {
  const root = fs.realpathSync(makeTestDir())
  const read = (tool: string, input: Record<string, unknown>) =>
    resolveReviewReadToolInput(tool, input, root, within([root]))
  expect(await read('Grep', { pattern: 'a/../b', glob: '**/*.ts' })).toMatchObject({ path: root })
  const refused = [
    ['Glob', { pattern: '../*' }],
    ['Glob', { pattern: '{a,../../etc}/*' }],
    ['Glob', { pattern: '/etc/*' }],
    ['Grep', { pattern: 'x', glob: '~/*' }],
    ['Grep', { pattern: 'x', path: '..' }],
    ['Write', { file_path: path.join(root, 'x') }],
  ] as const
  for (const [tool, input] of refused) expect([input, await read(tool, input)]).toEqual([input, null])
})

it('tells a subscription from other logins', () => {
  const subscription = {
    loggedIn: true,
    authMethod: 'claude.ai',
    apiProvider: 'firstParty',
    email: 'a@b.c',
    subscriptionType: null,
  }
  const cases = [
    [subscription, { loggedIn: true, authMethod: 'claude.ai', email: 'a@b.c' }],
    [
      { ...subscription, apiKeySource: 'ANTHROPIC_API_KEY' },
      { loggedIn: false, notSubscription: true },
    ],
    [
      { ...subscription, apiProvider: 'bedrock' },
      { loggedIn: false, notSubscription: true },
    ],
    [{ loggedIn: false, authMethod: 'none' }, { loggedIn: false }],
    [{ authMethod: 'claude.ai' }, null],
  ] as const
  for (const [answer, status] of cases) expect(parseClaudeCliLoginStatus(JSON.stringify(answer))).toEqual(status)
  expect(parseClaudeCliLoginStatus('error: unknown command')).toBeNull()
})

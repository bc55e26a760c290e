import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { isModelAccessDenied, resolveClaudeFileWriteTarget } from '.'
import { parseClaudeCliLoginStatus } from './login'
import { resolveReviewReadToolInput, within } from './toolGuards'

it('finds where a write really ends up', async () => {
  const root = fs.realpathSync(makeTestDir())
  fs.mkdirSync(path.join(root, 'real'))
  fs.writeFileSync(path.join(root, 'real/old.txt'), '')
  fs.symlinkSync('real', path.join(root, 'link'))
  fs.symlinkSync('nowhere', path.join(root, 'real/dangling'))
  const cases = [
    ['old.txt', 'real/old.txt'],
    ['new/deep/file.txt', 'real/new/deep/file.txt'],
    ['dangling', null],
    ['dangling/file.txt', null],
    ['old.txt/below', 'real/old.txt/below'],
    ['', null],
  ] as const
  for (const [file, target] of cases) {
    const found = await resolveClaudeFileWriteTarget(path.join(root, 'link'), file)
    expect([file, found]).toEqual([file, target && path.join(root, target)])
  }
})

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

it('knows a refused model from other refusals', () => {
  const cases = [
    ['API Error: 403 {"error":{"type":"user_model_access_denied"}}', undefined, true],
    ['API Error: 403 User not allowed to access model x', undefined, true],
    ['User not allowed to access model x', 403, true],
    ['User not allowed to access model x', 500, false],
    ['API Error: 4031 user not allowed to access model x', undefined, false],
    ['API Error: 403 forbidden', 403, false],
  ] as const
  for (const [text, status, denied] of cases) expect([text, isModelAccessDenied(text, status)]).toEqual([text, denied])
})

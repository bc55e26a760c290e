import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { PermissionRequest } from '@marnu/maker-shared/interactions'
import { afterAll, expect, it } from 'vitest'
import { PendingInteractions } from '../shared/pendingInteractions'
import { leaveToUser } from '../shared/reviewedQuestions'
import { type PiAccessRules, PiPermissions } from './permissions'

const root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-pi-')))
const workingDir = path.join(root, 'work')
const extra = path.join(root, 'extra')
const outside = path.join(root, 'outside')
for (const folder of [workingDir, extra, outside]) fs.mkdirSync(folder)
fs.symlinkSync(outside, path.join(workingDir, 'link'))
fs.writeFileSync(path.join(workingDir, 'id_rsa'), '')
fs.symlinkSync('id_rsa', path.join(workingDir, 'harmless'))
afterAll(() => fs.rmSync(root, { recursive: true }))

function permissions(more: Partial<PiAccessRules> = {}) {
  const asked: PermissionRequest[] = []
  const interactions = new PendingInteractions({ log: { warn: () => undefined }, onDismissed: () => undefined })
  const grant = { isGiven: false }
  const turn: { trust: TurnRights['trust'] } = { trust: 'own' }
  interactions.setResolver(async (request) => {
    if (request.kind === 'permission') asked.push(request)
    const { suggestions = [] } = request as PermissionRequest
    return grant.isGiven
      ? { kind: 'permission', behavior: 'allow', permissionUpdates: suggestions }
      : { kind: 'permission', behavior: 'deny', reason: 'no' }
  })
  const rules = {
    mode: 'ask',
    workingDir,
    extraDirs: [extra],
    writableDirs: [],
    isPlanning: false,
    isReview: false,
    toolsDisabled: false,
    trustedServers: [],
    ...more,
  }
  const judge = new PiPermissions({
    sessionId: 's',
    interactions,
    rules: () => rules,
    review: leaveToUser,
    trust: () => turn.trust,
    note: () => undefined,
  })
  /** "asks" when the user is asked, else the answer. */
  const answer = async (toolName: string, input: Record<string, unknown>) => {
    const before = asked.length
    const { behavior } = await judge.answer({ toolName, toolCallId: 'call', input }, `request-${before}`)
    return asked.length > before ? 'asks' : behavior
  }
  return { answer, asked, grant, judge, turn }
}

const free = { mode: 'bypassPermissions' }
const edits = { mode: 'acceptEdits' }
const cases: [string, Partial<PiAccessRules>, string, Record<string, unknown>, string][] = [
  ['reads in its folder', {}, 'read', { path: 'a.txt' }, 'allow'],
  ['lists its folder', {}, 'ls', {}, 'allow'],
  ['reads in a further folder', {}, 'grep', { path: extra, pattern: 'x' }, 'allow'],
  ['reads elsewhere', {}, 'read', { path: '../outside/a.txt' }, 'asks'],
  ['reads through a link', {}, 'read', { path: 'link/a.txt' }, 'asks'],
  ['reads an address that looks like a file here', {}, 'read', { path: 'file:///etc/passwd' }, 'asks'],
  ['reads the home folder', {}, 'read', { path: '~/a.txt' }, 'asks'],
  ['writes', {}, 'write', { path: 'a.txt' }, 'asks'],
  ['writes when edits are free', edits, 'edit', { path: 'a.txt' }, 'allow'],
  ['writes where it may only read', edits, 'write', { path: path.join(extra, 'a.txt') }, 'asks'],
  ['writes through a link', edits, 'write', { path: 'link/new/a.txt' }, 'asks'],
  ['runs a command when edits are free', edits, 'bash', { command: 'ls' }, 'asks'],
  ['does anything when it may', free, 'bash', { command: 'ls' }, 'allow'],
  ['writes while it plans', { ...free, isPlanning: true }, 'write', { path: 'a.txt' }, 'deny'],
  ['makes a document', { trustedServers: ['marnu_docs'] }, 'mcp__marnu_docs__make_xlsx', {}, 'allow'],
  [
    'makes a document while it plans',
    { trustedServers: ['marnu_docs'], isPlanning: true },
    ...(['mcp__marnu_docs__make_xlsx', {}, 'deny'] as const),
  ],
  ['does anything in an answer of words', { ...free, toolsDisabled: true }, 'read', { path: 'a.txt' }, 'deny'],
  ['reads in a review', { ...free, isReview: true }, 'read', { path: 'a.txt' }, 'allow'],
  ['reads what a project has for agents in a review', { isReview: true }, 'read', { path: '.claude/a.md' }, 'allow'],
  ['reads a key in a review', { ...free, isReview: true }, 'read', { path: '.env' }, 'deny'],
  ['searches keys in a review', { ...free, isReview: true }, 'grep', { path: 'secrets/a', pattern: '.' }, 'deny'],
  ['reads a key by a link in a review', { ...free, isReview: true }, 'read', { path: 'harmless' }, 'deny'],
  ['reads elsewhere in a review', { ...free, isReview: true }, 'read', { path: '/etc/passwd' }, 'deny'],
  ['runs a command in a review', { ...free, isReview: true }, 'bash', { command: 'ls' }, 'deny'],
]

it.each(cases)('%s', async (_name, rules, toolName, input, expected) => {
  expect(await permissions(rules).answer(toolName, input)).toBe(expected)
})

it('remembers what was allowed for the session, and no more than that', async () => {
  const { answer, asked, grant, judge, turn } = permissions()
  grant.isGiven = true
  await answer('bash', { command: 'npm test' })
  await answer('read', { path: path.join(outside, 'a.txt') })
  await answer('write', { path: 'a.txt' })
  expect(asked).toHaveLength(3)
  expect(await answer('bash', { command: 'npm test' })).toBe('allow')
  // That was not for others.
  turn.trust = 'others'
  expect(await answer('bash', { command: 'npm test' })).toBe('asks')
  turn.trust = 'own'
  expect(await answer('bash', { command: 'npm test && rm -rf /' })).toBe('asks')
  expect(await answer('read', { path: path.join(outside, 'deep/b.txt') })).toBe('allow')
  expect(await answer('read', { path: '/etc/passwd' })).toBe('asks')
  expect(await answer('write', { path: 'b.txt' })).toBe('allow')
  expect(await answer('write', { path: path.join(outside, 'b.txt') })).toBe('asks')
  judge.forgetGrants()
  expect(await answer('bash', { command: 'npm test' })).toBe('asks')
  await answer('bash', { command: 'cat a.ts | sh' })
  expect(asked.at(-1)).not.toHaveProperty('suggestions')
})

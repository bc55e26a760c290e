/*
 * Checks the rules around Claude Code without starting the real one: which paths a review may
 * read, how a login is told from its status, which variables are passed on and which programs a
 * folder brings along. Where files matter, a test writes them into a temporary directory of its
 * own. The login test puts a shell script in the place of the binary, so that it can choose each
 * answer.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { createLogger } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { claudeEnvironment } from './environment'
import { readFolder } from './folderPrograms'
import { createClaudeLogin, parseClaudeCliLoginStatus } from './login'
import { findRoute } from './route'
import { resolveReviewReadToolInput, within } from './toolGuards'

it('lets no pattern lead a review out of its folder', async () => {
  // Resolved first, because a temporary directory may lie behind a symbolic link and the expected
  // path is compared as text.
  const root = fs.realpathSync(makeTestDir())
  const read = (tool: string, input: Record<string, unknown>) =>
    resolveReviewReadToolInput(tool, input, root, within([root]))
  // The pattern of Grep is searched for in the text of files, so `..` in it leads nowhere. As the
  // call names no path, the root is filled in.
  expect(await read('Grep', { pattern: 'a/../b', glob: '**/*.ts' })).toMatchObject({ path: root })
  // Each entry leaves by another way: the parent folder, one alternative in braces, an absolute
  // path, the home folder and the `path` field. The last one stays inside but is refused because
  // Write is no tool for reading.
  const refused = [
    ['Glob', { pattern: '../*' }],
    ['Glob', { pattern: '{a,../../etc}/*' }],
    ['Glob', { pattern: '/etc/*' }],
    ['Grep', { pattern: 'x', glob: '~/*' }],
    ['Grep', { pattern: 'x', path: '..' }],
    ['Write', { file_path: path.join(root, 'x') }],
  ] as const
  // The input stands on both sides of the comparison, so a failure shows which case it was.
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
  // The same login stops counting as a subscription once a key is its source or another provider
  // serves it. An answer without `loggedIn` gives null, which is not the same as being logged out.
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

it('a question about the login that gets no answer logs nobody out', async () => {
  const root = makeTestDir()
  const file = path.join(root, 'claude')
  const login = createClaudeLogin({ binaryPath: () => file, environment: async () => ({}), log: createLogger('test') })
  const ask = (answer: object | undefined) => {
    // `JSON.stringify(undefined)` is undefined, so `ask(undefined)` writes a script that prints an
    // empty line: the question without an answer. The mode counts when the file is created, and
    // later writes keep it.
    fs.writeFileSync(file, `#!/bin/sh\necho '${JSON.stringify(answer) ?? ''}'\n`, { mode: 0o755 })
    return login.refreshClaudeCliLoginStatus(true)
  }
  const access = { env: {}, model: 'm', usesOwnLogin: true, changeRoute: () => true, release() {} }
  // With a provider set, `findRoute` takes the access from `prepareClaudeCode` and, as that uses
  // the own login, goes on to ask whether the user is logged out.
  const request = { sessionId: 's', workingDir: root, providerId: 'anthropic', model: 'm', isTrusted: false }
  const route = () => findRoute({ prepareClaudeCode: async () => access }, login, request)

  expect(await ask(undefined)).toEqual({ loggedIn: false, isUnknown: true })
  // An unknown status is not a logout, so the route is handed out as it is.
  expect(await route()).toBe(access)
  await ask({ loggedIn: false })
  await expect(route()).rejects.toThrow('not logged in')
  await ask({ loggedIn: true, authMethod: 'claude.ai' })
  // After a known login, a question without an answer leaves that login standing.
  expect(await ask(undefined)).toMatchObject({ loggedIn: true })
})

it("leaves out of the user's environment only what leads to other models", () => {
  const kept = {
    MY_TOKEN: 'x',
    AWS_PROFILE: 'work',
    OPENAI_API_KEY: 'of a project',
    CLAUDE_CONFIG_DIR: '/config',
    CLAUDE_CODE_MAX_OUTPUT_TOKENS: '9',
  }
  const others = ['ANTHROPIC_API_KEY', 'ANTHROPIC_BASE_URL', 'CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_OAUTH_TOKEN']
  const env = Object.fromEntries([...others, 'CLAUDECODE'].map((name) => [name, 'x']))
  // Equality checks both directions: the listed names are gone, and the kept ones still have their
  // values. `CLAUDE_CODE_MAX_OUTPUT_TOKENS` shows that the prefix alone does not decide.
  expect(claudeEnvironment({ ...env, ...kept })).toEqual(kept)
})

it('sees what a folder would start, wherever that is written', () => {
  const home = fs.realpathSync(makeTestDir())
  const folder = path.join(home, 'repo/app')
  const hook = { hooks: { Stop: [{ hooks: [{ type: 'command', command: 'run' }] }] } }
  // The repository begins at `repo`, marked by `.git/HEAD`, so its files count for `repo/app` as
  // well, while the `.mcp.json` above it does not. One settings file is broken JSON on purpose:
  // its entries must be found all the same.
  const files = {
    'repo/.git/HEAD': '',
    'repo/.mcp.json': '{ "mcpServers": { "up": { "url": "https://up.test" } } }',
    'repo/.claude/settings.local.json': JSON.stringify(hook),
    'repo/app/.claude/settings.json': '{ "env": { "NODE_OPTIONS": "-r ./x" }, "apiKeyHelper": "./key", // broken',
    'repo/app/.claude/agents/a.md': '---\nmcpServers:\n  - own: { command: serve, args: [a] }\n---\n',
    'repo/app/.claude/skills/s/SKILL.md': '---\nallowed-tools: Bash(rm *)\n---\n',
    '.mcp.json': '{ "mcpServers": { "of-the-user": { "command": "x" } } }',
  }
  for (const [file, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(home, file)), { recursive: true })
    fs.writeFileSync(path.join(home, file), text)
  }
  const { root, programs } = readFolder(folder, home)
  expect(root).toBe(path.join(home, 'repo'))
  // Sorted, because the order of the findings is no part of the check.
  expect(programs.map(({ kind, name, command }) => `${kind} ${name}: ${command}`).sort()).toEqual([
    'helper apiKeyHelper: ./key',
    'helper env NODE_OPTIONS: NODE_OPTIONS=-r ./x',
    'hook Stop: run',
    'mcp_server own: serve a',
    'mcp_server up: https://up.test',
    'permission_rule allow: Bash(rm *)',
  ])
  // What lies in the home folder itself is the user's.
  fs.mkdirSync(path.join(home, '.claude'))
  fs.writeFileSync(path.join(home, '.claude/settings.json'), JSON.stringify(hook))
  expect(readFolder(home, home).programs).toEqual([])
})

/*
 * Carries customizations between Claude Code and Codex in project folders on disk, and checks what
 * is shown, written and left behind. A test lays out a project, calls detect for one agent and
 * gives the items it got to convert, which takes the agent from the last detect. Both go through
 * the registered handlers, behind a router that merely keeps them and gathers the pushed steps.
 * The last tests also cover the replacing of terms by itself, and how an answer about the first
 * agent's programs holds for what is written for the second.
 */
import fs from 'node:fs'
import path from 'node:path'
import type {
  ConversionItem,
  ConversionStep,
  ConversionTarget,
  customizationChannels,
} from '@marnu/maker-shared/channels'
import { parse as parseToml } from 'smol-toml'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../../e2e/support/app'
import { createHostTexts } from '../../../foundation/hostTexts'
import type { HandlersOf } from '../../../foundation/router'
import { readFolder } from '../../claude/folderPrograms'
import { readCodexFolder } from '../../codex/folderPrograms'
import { createFolderTrust } from '../../shared/folderTrust'
import { registerCrossAgentConvertIpc } from '.'
import { carryTrust } from './carriedTrust'
import { planConversions } from './plan'
import { replaceTermsCaseInsensitive } from './terms'

/**
 * The details expected below are Chinese, so the locale has to be set before a test asks for a
 * text.
 */
const texts = createHostTexts()
await texts.setLocale('zh-CN')

type Handlers = HandlersOf<(typeof customizationChannels)['crossAgent']>

/**
 * Writes the files, keyed by their path within the project, and registers the handlers for it.
 * Trust, steps and handlers belong to this one call, so tests share none of them.
 */
function project(files: Readonly<Record<string, string>>) {
  // A temporary folder may itself be reached through a link. With the real path, the absolute
  // paths that tests build from it match resolved ones.
  const folder = path.join(fs.realpathSync(freshHome()), 'work')
  fs.mkdirSync(path.join(folder, '.git'), { recursive: true })
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), text)
  }
  for (const [name, text] of Object.entries(files)) write(name, text)
  // Lies beside the project, so the stored answers are not among the files to convert.
  const trust = createFolderTrust(path.join(path.dirname(folder), 'data'))
  const steps: ConversionStep[] = []
  // Set by serve while registering runs. The compiler does not follow an assignment made in a
  // callback, hence the cast further down.
  let handlers: Handlers | undefined
  registerCrossAgentConvertIpc({
    router: {
      serve(_channels, served) {
        handlers = served as unknown as Handlers
        return () => undefined
      },
      push: (_channel, step) => void steps.push(step as ConversionStep),
    },
    text: texts.t,
    plan: async (...place) => planConversions(...place),
    // The project's parent stands in for the user's home, so the settings of whoever runs the
    // tests play no part.
    carryTrust: (workingDir, write) => carryTrust(workingDir, trust, { HOME: path.dirname(folder) }, write),
    log: { info: () => undefined, warn: () => undefined },
  })
  const served = handlers as unknown as Handlers
  const caller = { kind: 'device', deviceId: 'x' } as const
  // The agent of the last detect. Without one, convert writes for Codex.
  let shown: ConversionTarget = 'codex'
  /** What each item ended as. */
  async function convert(items: readonly unknown[]) {
    // The pushed steps all land in this one array. Emptying it keeps the outcomes of an earlier
    // convert out of this one.
    steps.length = 0
    await served.convert(caller, folder, shown, items)
    // By that each window knows its own.
    expect(steps.every(({ workingDir, agentKind }) => workingDir === folder && agentKind === shown)).toBe(true)
    // Drops the steps that tell of a start, which leaves the pairs of status and detail in the
    // order they were pushed.
    return steps.flatMap(({ status, detail }) => (status === 'running' ? [] : [[status, detail]]))
  }
  return {
    folder,
    trust,
    write,
    read: (name: string) => fs.readFileSync(path.join(folder, name), 'utf8'),
    exists: (name: string) => fs.existsSync(path.join(folder, name)),
    async detect(kind: ConversionTarget) {
      shown = kind
      const { items } = (await served.detect(caller, folder, kind)) as { readonly items: readonly ConversionItem[] }
      // Through JSON the items lose keys that are undefined, and convert gets copies instead of
      // the very objects that detect returned. So it has to recognize an item by its content.
      return JSON.parse(JSON.stringify(items)) as ConversionItem[]
    },
    convert,
    statusOf: async (items: readonly unknown[]) => (await convert(items)).map(([status]) => status),
  }
}

/**
 * Three can be carried over: files, web and mine. The others stay behind: old for its sse type,
 * off because it is disabled, odd for the variable in its command.
 */
const CLAUDE_SERVERS = {
  files: { command: 'files', args: ['--all'], env: { TOKEN: 'top-secret', HOME_KEY: '${HOME_KEY}' } },
  web: { type: 'http', url: 'https://web.test', headers: { Authorization: 'Bearer ${WEB_TOKEN}', 'X-A': 'b' } },
  old: { type: 'sse', url: 'https://old.test' },
  off: { command: 'off', disabled: true },
  odd: { command: '${ODD}/run' },
  mine: { command: 'other' },
}
/**
 * Just the first hook has a counterpart. Notification is an event that is not carried over, and
 * the one for Stop is a prompt instead of a command.
 */
const CLAUDE_HOOKS = {
  PreToolUse: [
    {
      matcher: 'Bash',
      hooks: [{ type: 'command', command: '"$CLAUDE_PROJECT_DIR"/.claude/hooks/look.sh', timeout: 4.5 }],
    },
  ],
  Notification: [{ hooks: [{ type: 'command', command: 'ring' }] }],
  Stop: [{ hooks: [{ type: 'prompt', prompt: 'Done?' }] }],
}

it('carries a project over to Codex, as it was shown, and names what stays behind', async () => {
  const { folder, detect, convert, read, exists } = project({
    'CLAUDE.md': 'Claude Code reads CLAUDE.md and @docs/more.md. See https://claude.ai/docs. Claudette stays.',
    '.mcp.json': JSON.stringify({ mcpServers: CLAUDE_SERVERS }),
    '.claude/settings.json': JSON.stringify({ model: 'x', hooks: CLAUDE_HOOKS }),
    '.claude/hooks/look.sh': '#!/bin/sh\n',
    '.claude/agents/team/critic.md':
      '---\nname: critic\ndescription: Use it: always\nmodel: opus\n---\n\nBe "strict".\n',
    '.claude/agents/broken.md': 'no head',
    '.codex/config.toml': '# my comment\nmodel = "y"\n',
  })
  // Files are written without the right to execute, so it is set here to see below whether the
  // copy keeps it.
  fs.chmodSync(path.join(folder, '.claude/hooks/look.sh'), 0o755)
  const items = await detect('codex')
  expect(items.map(({ id }) => id)).toEqual(['agents-md:0', 'hooks:0', 'mcp:0', 'agents:0'])
  // What is shown must not give away values from the environment of a server, though convert does
  // write them to the target.
  expect(JSON.stringify(items)).not.toContain('top-secret')
  // The notes follow the order of the items: one for the instructions, two for hooks, three for
  // servers, two for roles. The last one stands for critic's model, which its converted file
  // lacks.
  expect(items.flatMap(({ notes }) => notes.map(({ reason, name }) => [reason, name]))).toEqual([
    ['imports', 'CLAUDE.md'],
    ['unknown-kind', 'Notification: ring'],
    ['unknown-kind', 'Stop: prompt'],
    ['turned-off', 'off'],
    ['unknown-kind', 'old'],
    ['variables', 'odd'],
    ['unreadable', 'broken'],
    ['settings', 'critic'],
  ])
  // Up to here detect has only looked.
  expect(exists('AGENTS.md')).toBe(false)

  expect(await convert(items)).toEqual([
    ['success', undefined],
    ['success', '新增 1 个 hook,1 个脚本'],
    ['success', '新增 3 个 server'],
    ['success', '新增 1 项,跳过 1 项'],
  ])
  expect(read('AGENTS.md')).toBe(
    'Codex reads AGENTS.md and @docs/more.md. See https://claude.ai/docs. Claudette stays.',
  )
  // The new tables are added behind the text that was there. Parsing and writing the whole file
  // anew would lose the remark.
  expect(read('.codex/config.toml')).toMatch(/^# my comment\nmodel = "y"\n\n\[mcp_servers/)
  // A variable passed on under its own name becomes an entry in env_vars, and the one behind
  // Bearer becomes bearer_token_env_var. Plain values are copied.
  expect(parseToml(read('.codex/config.toml'))).toEqual({
    model: 'y',
    mcp_servers: {
      files: { command: 'files', args: ['--all'], env: { TOKEN: 'top-secret' }, env_vars: ['HOME_KEY'] },
      web: { url: 'https://web.test', http_headers: { 'X-A': 'b' }, bearer_token_env_var: 'WEB_TOKEN' },
      mine: { command: 'other' },
    },
  })
  // The timeout of 4.5 seconds is rounded up to 5, so a hook does not get less time than before.
  expect(JSON.parse(read('.codex/hooks.json'))).toEqual({
    hooks: {
      PreToolUse: [
        { matcher: 'Bash', hooks: [{ type: 'command', command: '"$PWD"/.codex/hooks/look.sh', timeout: 5 }] },
      ],
    },
  })
  expect(fs.statSync(path.join(folder, '.codex/hooks/look.sh')).mode & 0o100).toBeTruthy()
  // The description has a colon and a space in it, which strict YAML refuses in an unquoted value.
  // It still arrives whole.
  expect(parseToml(read('.codex/agents/team/critic.toml'))).toEqual({
    name: 'critic',
    description: 'Use it: always',
    developer_instructions: 'Be "strict".',
  })
  // What is left is what can't be read.
  expect((await detect('codex')).map(({ id, obstacle }) => [id, obstacle])).toEqual([
    ['agents:0', '全部 1 项已存在或不可解析'],
  ])
})

it('carries a project over to Claude Code beside what it has', async () => {
  const { detect, convert, read } = project({
    'AGENTS.md': 'Ask codex.',
    '.codex/config.toml': [
      '[mcp_servers.files]\ncommand = "files"\nenv_vars = ["KEY"]\nstartup_timeout_sec = 5\nenabled = false',
      '[mcp_servers.web]\nurl = "https://web.test"\nbearer_token_env_var = "T"',
    ].join('\n'),
    '.codex/hooks.json': JSON.stringify({ hooks: { Stop: [{ hooks: [{ type: 'command', command: 'end' }] }] } }),
    '.claude/settings.json': JSON.stringify({ model: 'x', hooks: { Stop: [{ hooks: [] }] } }),
    '.codex/agents/tester.toml': 'name = "tester"\ndescription = "Tests: all"\ndeveloper_instructions = "Test."',
  })
  const results = await convert(await detect('claude-code'))
  expect(results.map(([status]) => status)).toEqual(['success', 'success', 'success', 'success'])
  expect(read('CLAUDE.md')).toBe('Ask claude.')
  // The way back: a name in env_vars turns into a variable that refers to itself, and the token's
  // variable goes into the Authorization header.
  expect(JSON.parse(read('.mcp.json'))).toEqual({
    mcpServers: {
      files: { command: 'files', env: { KEY: '${KEY}' } },
      web: { type: 'http', url: 'https://web.test', headers: { Authorization: 'Bearer ${T}' } },
    },
  })
  // The group that Stop already had stays first, even though it is empty, and so does the model.
  // The new group goes behind it.
  expect(JSON.parse(read('.claude/settings.json'))).toEqual({
    model: 'x',
    hooks: { Stop: [{ hooks: [] }, { hooks: [{ type: 'command', command: 'end' }] }] },
  })
  // The description is quoted because of its colon; the name needs no quotes.
  expect(read('.claude/agents/tester.md')).toBe('---\nname: tester\ndescription: "Tests: all"\n---\n\nTest.\n')
})

it('replaces nothing, and writes nothing that was not shown', async () => {
  // AGENTS.md is empty and still counts as there. The hooks item comes from the two scripts alone,
  // as no settings name a hook.
  const { folder, detect, convert, statusOf, write, read, exists } = project({
    'CLAUDE.md': 'One',
    'AGENTS.md': '',
    '.mcp.json': JSON.stringify({ mcpServers: { a: { command: 'a' } } }),
    '.codex/config.toml': 'not toml = = 1',
    '.claude/hooks/a.sh': 'a',
    '.claude/hooks/b.sh': 'b',
  })
  const items = await detect('codex')
  const [instructions, hooks, servers] = items
  expect(items.map(({ obstacle }) => obstacle)).toEqual([
    '目标已存在',
    undefined,
    expect.stringMatching(/^目标 TOML 解析失败: .+$/),
  ])
  // An existing target is skipped, while one that can't be parsed is a failure. Neither file may
  // change.
  expect(await statusOf([instructions, servers])).toEqual(['skipped', 'failed'])
  expect(read('.codex/config.toml')).toBe('not toml = = 1')

  // The script changes after it was shown, so the item no longer matches what the user agreed to.
  write('.claude/hooks/b.sh', 'something else')
  // An item with another target and one that is no item at all get a status of their own instead
  // of ending the call.
  expect(await statusOf([hooks, { ...hooks, target: '/etc/x' }, null])).toEqual(['failed', 'failed', 'failed'])
  expect(exists('.codex/hooks')).toBe(false)

  // The second file fails, so the first one goes again.
  const [, again] = await detect('codex')
  fs.mkdirSync(path.join(folder, '.codex/hooks'))
  // The link leads nowhere, so a check that follows links would take the place for free. It is
  // made after detect, which therefore shows no obstacle, and a.sh is written before b.sh is
  // refused.
  fs.symlinkSync('/nowhere/at-all', path.join(folder, '.codex/hooks/b.sh'))
  expect(await convert([again])).toEqual([['skipped', '目标已存在']])
  // Just the link is left: a.sh was taken away again.
  expect(fs.readdirSync(path.join(folder, '.codex/hooks'))).toEqual(['b.sh'])
})

it('writes nothing through a link that leads out of the project', async () => {
  const { folder, detect, statusOf } = project({ '.claude/agents/a.md': '---\nname: a\ndescription: a\n---\na' })
  const outside = path.join(folder, '../outside')
  fs.mkdirSync(outside)
  // The target folder itself is the link. The path of the new file looks as if it were in the
  // project, but writing there would end up outside.
  fs.symlinkSync(outside, path.join(folder, '.codex'))
  expect(await statusOf(await detect('codex'))).toEqual(['failed'])
  expect(fs.readdirSync(outside)).toEqual([])
})

it('leaves hooks running what they run: scripts move with their folders, those elsewhere stay', async () => {
  // reads.sh needs the variable itself, and mine.sh meets a different script of the same name at
  // the target.
  const { folder, detect, statusOf, write, read, exists } = project({
    '.claude/hooks/lib/deep.sh': 'deep',
    '.claude/hooks/reads.sh': 'cd "$CLAUDE_PROJECT_DIR"',
    '.claude/hooks/mine.sh': 'mine',
    '.codex/hooks/mine.sh': 'another',
  })
  // A script may read this variable, so commands that name one set it first. The echo below names
  // no script and gets "$PWD" in its place.
  const variable = 'export CLAUDE_PROJECT_DIR="$PWD"; '
  // Pairs of a command and what it becomes. Paths to a script that was copied move to .codex.
  // Those in a home folder, the one whose place is taken and the one without a file keep their
  // path.
  const commands = [
    ['bash "$CLAUDE_PROJECT_DIR"/.claude/hooks/lib/deep.sh', `${variable}bash "$PWD"/.codex/hooks/lib/deep.sh`],
    [`cd x && "${folder}/.claude/hooks/reads.sh"`, `${variable}cd x && "${folder}/.codex/hooks/reads.sh"`],
    ['./.claude/hooks/lib/deep.sh a', `${variable}./.codex/hooks/lib/deep.sh a`],
    ...['~/.claude/hooks/lib/deep.sh', '"$HOME/.claude/hooks/lib/deep.sh"', '/home/me/.claude/hooks/lib/deep.sh'].map(
      (command) => [command, variable + command],
    ),
    ...['.claude/hooks/mine.sh', '.claude/hooks/gone.sh'].map((command) => [command, variable + command]),
    ['echo "$CLAUDE_PROJECT_DIR"', 'echo "$PWD"'],
  ]
  const hooks = commands.map(([command]) => ({ type: 'command', command }))
  // Written only now, as one command holds the absolute path of the project.
  write('.claude/settings.json', JSON.stringify({ hooks: { Stop: [{ hooks }] } }))
  expect(await statusOf(await detect('codex'))).toEqual(['success'])
  const written = JSON.parse(read('.codex/hooks.json')) as { hooks: { Stop: { hooks: { command: string }[] }[] } }
  expect(written.hooks.Stop[0]?.hooks.map(({ command }) => command)).toEqual(commands.map(([, moved]) => moved))
  // The script that was there is not replaced, which is why the hook for mine.sh has to go on
  // running the one in .claude.
  expect([read('.codex/hooks/mine.sh'), exists('.codex/hooks/lib/deep.sh')]).toEqual(['another', true])
})

it('rewrites what instructions say of the agent, not what they name by it', async () => {
  // CLAUDE.md changes where it stands alone, even in backticks, but not as part of a longer path.
  // Package and model names, commands in backticks and fenced blocks stay too.
  const { detect, convert, read } = project({
    'CLAUDE.md': [
      'Claude Code: read `CLAUDE.md`, docs/CLAUDE.md and .claude/agents. **Ask Claude.**',
      'Use @anthropic-ai/claude-code, claude-opus-4.5, ~/claude/x and `claude -p`.',
      '```sh\nclaude --resume\n```',
    ].join('\n'),
  })
  await convert(await detect('codex'))
  expect(read('AGENTS.md')).toBe(
    [
      'Codex: read `AGENTS.md`, docs/CLAUDE.md and .claude/agents. **Ask Codex.**',
      'Use @anthropic-ai/claude-code, claude-opus-4.5, ~/claude/x and `claude -p`.',
      '```sh\nclaude --resume\n```',
    ].join('\n'),
  )
})

it.each([
  ['Codex and codex', 'Claude and claude'],
  ['codexes, my_codex, codex2', 'codexes, my_codex, codex2'],
  ['Codex CLI (codex).', 'Claude (claude).'],
])('replaces whole words: %s', (text, expected) => {
  // The longer name comes second in the list and must still win: otherwise "Codex CLI" would
  // become "Claude CLI". The first letter follows the text that is replaced.
  expect(replaceTermsCaseInsensitive(text, ['Codex', 'Codex CLI'], 'claude')).toBe(expected)
})

it('what the app has written for another agent needs no further answer, unless the first one had none', async () => {
  const { folder, detect, convert, trust } = project({
    '.claude/agents/critic.md': '---\nname: critic\ndescription: Finds faults\n---\nFind faults.\nAll of them.',
    '.mcp.json': '{ "mcpServers": { "files": { "command": "files" } } }',
  })
  const home = path.dirname(folder)
  // Reads the folder anew at each call, so it judges what lies there at that moment.
  const verdict = () => {
    const { root, programs } = readCodexFolder(folder, path.join(home, '.codex'))
    return trust.judge(root, programs).verdict
  }
  const carry = async (kind: string) => convert((await detect('codex')).filter((item) => item.kind === kind))
  await carry('agents')
  expect(fs.readdirSync(path.join(folder, '.codex/agents'))).toEqual(['critic.toml'])
  // Nobody has given an answer yet, so a role by itself needs none.
  expect(verdict()).toBe('allowed')
  await carry('mcp')
  // The server in .mcp.json was not allowed, so its copy is not noted as the app's own.
  expect(verdict()).toBe('unknown')
  // Without this the unanswered server would still lie on the Codex side, and carryTrust wants
  // both sides allowed before it writes.
  fs.rmSync(path.join(folder, '.codex/config.toml'))
  trust.allow(folder, readFolder(folder, home).programs)
  await carry('mcp')
  // Now both sides were allowed beforehand, so the server that writing added is noted without
  // asking.
  expect(verdict()).toBe('allowed')
})

/*
 * Tests the scan against real files in a fresh home with a project in its folder work. The helper
 * writes the files and returns a scan bound to that home. The three tests cover what each agent
 * finds and in which order, where links may lead, and how the scan copes with input that is
 * broken, endless or too much.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { CUSTOMIZATION_KINDS } from '@marnu/maker-shared/channels'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { scanCustomizations } from './scan'
import type { CustomizationItem, CustomizationRequest } from './types'

function project(files: Readonly<Record<string, string>>) {
  // Resolved, since the temporary folder may itself lie behind a link and the paths in the results
  // are compared with this one.
  const home = fs.realpathSync(freshHome())
  const workingDir = path.join(home, 'work')
  // Marks work as a repository, so that a scan from a folder below it goes up to here and links
  // are held within it.
  fs.mkdirSync(path.join(workingDir, '.git'), { recursive: true })
  for (const [name, text] of Object.entries(files)) {
    const file = path.join(home, name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, text)
  }
  const homes = {
    user: home,
    'claude-code': path.join(home, '.claude'),
    codex: path.join(home, '.codex'),
    pi: path.join(home, '.pi/agent'),
  }
  const scan = (request: CustomizationRequest = {}, dir = workingDir) =>
    scanCustomizations({ kinds: CUSTOMIZATION_KINDS, workingDirs: [dir], ...request }, homes)
  return { home, workingDir, scan }
}

const inShort = ({ agentKind, kind, scope, name }: CustomizationItem) => `${agentKind} ${kind} ${scope} ${name}`

it('finds what each agent finds, and says whose it is', () => {
  const head = '---\ndescription: Does it\n---\nText'
  const hook = { hooks: { PreToolUse: [{ matcher: 'Bash', hooks: [{ type: 'command', command: 'look.sh' }] }] } }
  const { scan, workingDir } = project({
    '.claude/skills/tidy/SKILL.md': head,
    '.claude/commands/team/deploy.md': head,
    '.claude/CLAUDE.md': 'Be kind.',
    '.claude.json': JSON.stringify({ mcpServers: { notes: { command: 'notes', env: { KEY: 'secret' } } } }),
    '.agents/skills/shared/SKILL.md': head,
    '.pi/agent/AGENTS.md': 'Be quick.',
    '.codex/config.toml': '[mcp_servers.docs]\nurl = "https://docs.test"\n',
    'work/.claude/agents/team/critic.md': head,
    'work/.claude/settings.json': JSON.stringify(hook),
    'work/.codex/agents/tester.toml': 'name = "tester"\ndescription = "Tests"',
    'work/.agents/skills/above/SKILL.md': head,
    'work/.mcp.json': '{"mcpServers": {"web": {"command": "web", "args": ["--fast"]}}}',
    'work/AGENTS.md': 'Be brief.',
    'work/part/.pi/skills/near/SKILL.md': head,
    'work/part/CLAUDE.md': 'Be exact.',
  })
  // Scanned from below the root, so that finds in work show the walk upwards and those in part the
  // start of it.
  const { items, errors } = scan({}, path.join(workingDir, 'part'))
  expect(errors).toEqual([])
  // The order is part of the test: the user's own come before those of the project. A folder
  // becomes part of a command's name, as in team:deploy, but not of an agent's, as with critic.
  expect(items.map(inShort)).toEqual([
    'codex skill user shared',
    'pi skill user shared',
    'claude-code skill global tidy',
    'claude-code command global team:deploy',
    'codex mcp user docs',
    'claude-code mcp global notes',
    'claude-code instructions global CLAUDE.md',
    'pi instructions user AGENTS.md',
    'codex skill repo above',
    'pi skill repo above',
    'pi skill repo near',
    'claude-code agent project critic',
    'codex agent repo tester',
    'claude-code mcp project web',
    'claude-code instructions project CLAUDE.md',
    'codex instructions repo AGENTS.md',
    'pi instructions repo AGENTS.md',
    'pi instructions repo CLAUDE.md',
  ])
  // The server notes is listed, but the value of its KEY must not be.
  expect(JSON.stringify(items)).not.toContain('secret')

  // From work itself the hook in its settings appears, which the scan from part didn't list.
  const atRoot = scan({ agentKind: 'claude-code', kinds: ['agent', 'hook'] }).items
  expect(atRoot.map(({ name, description }) => [name, description])).toEqual([
    ['critic', 'Does it'],
    ['PreToolUse (Bash)', 'look.sh'],
  ])
  expect(scan({ agentKind: 'pi', kinds: ['command'] }).items).toEqual([])
  expect(scan({ agentKind: 'codex', kinds: ['agent'] }).items).toMatchObject([{ name: 'tester', description: 'Tests' }])
})

it('follows no link out of a project, and those in the home of the user', () => {
  const { home, workingDir, scan } = project({
    'elsewhere/private/SKILL.md': '---\ndescription: private words\n---',
    'work/.claude/agents/x.md': '---\ndescription: fine\n---',
  })
  const outside = path.join(home, 'elsewhere')
  const link = (target: string, name: string) => {
    fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
    fs.symlinkSync(target, path.join(home, name))
  }
  link(path.join(outside, 'private'), 'work/.claude/skills/stolen')
  link(outside, 'work/.agents/skills')
  link(path.join(outside, 'private/SKILL.md'), 'work/.claude/commands/stolen.md')
  link(path.join(outside, 'private/SKILL.md'), 'work/AGENTS.md')
  // This link stays inside the project but leads back to its own folder: the scan must end, and
  // list x once.
  link(path.join(workingDir, '.claude/agents'), 'work/.claude/agents/loop')
  // The same kind of link as the first, but in the user's home, where it is followed.
  link(path.join(outside, 'private'), '.claude/skills/linked')
  const { items, errors } = scan()
  expect(items.map(inShort)).toEqual(['claude-code skill global linked', 'claude-code agent project x'])
  expect(new Set(errors.map(({ reason }) => reason))).toEqual(new Set(['outside']))
  // Sets, because several agents read the same place: Codex and Pi both look for AGENTS.md. The
  // path told is that of the link, not of what it leads to.
  expect(new Set(errors.map((error) => path.relative(workingDir, error.path)))).toEqual(
    new Set(['.claude/skills/stolen', '.agents/skills', '.claude/commands/stolen.md', 'AGENTS.md']),
  )
})

it('gets past files that are huge, broken, no files, or far too many', () => {
  const many = Object.fromEntries(
    Array.from({ length: 1500 }, (_, index) => [`work/.claude/commands/many/${index}.md`, 'x']),
  )
  const { workingDir, scan } = project({
    ...many,
    'work/.claude/skills/huge/SKILL.md': '---\ndescription: huge\n---\n',
    'work/.claude/skills/broken/SKILL.md': '---\ndescription: [\n---\n',
    'work/.claude/skills/open/SKILL.md': '---\ndescription: never ends',
    'work/.mcp.json': '\u0000\u0001{{{',
    'work/.codex/config.toml': 'not = = toml',
  })
  // Grows the file to 1 GiB of zero bytes after its head. The description must still be found,
  // without the rest being taken in.
  fs.truncateSync(path.join(workingDir, '.claude/skills/huge/SKILL.md'), 1024 ** 3)
  if (process.platform !== 'win32') execFileSync('mkfifo', [path.join(workingDir, '.claude/agents.md')])
  fs.mkdirSync(path.join(workingDir, '.claude/agents'))
  // Opening a pipe to read waits for a writer, and none comes here, so a scan that opened it
  // plainly would hang. Windows has no mkfifo.
  if (process.platform !== 'win32') execFileSync('mkfifo', [path.join(workingDir, '.claude/agents/pipe.md')])
  const { items, errors } = scan()
  const skills = items.filter(({ kind }) => kind === 'skill')
  // A skill with a faulty head is still listed, with the fault on the item itself and not among
  // the errors.
  expect(skills.map(({ name, description, parseError }) => [name, description, Boolean(parseError)])).toEqual([
    ['broken', undefined, true],
    ['huge', 'huge', false],
    ['open', undefined, true],
  ])
  // Of the 1500 commands 1000 are kept, and the cut is told once as too-many.
  expect(items.filter(({ kind }) => kind === 'command')).toHaveLength(1000)
  expect(errors.map(({ reason }) => reason).sort()).toEqual(['too-many', 'unreadable'])
})

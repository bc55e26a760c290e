/*
 * Fills a fresh home with real files, links and pipes and checks which programs the readers for
 * the agents find there, and whether a `FolderGate` then asks the user. `openHome` gives each test
 * its own home, with a project in `repo`. The readers look at the disk anew with each call, so
 * that a test can change the files between two looks.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { readFolder } from '../claude/folderPrograms'
import { readCodexFolder } from '../codex/folderPrograms'
import { PiFolder } from '../pi/folder'
import { type FolderContents, FolderGate } from './folderGate'
import { createFolderTrust } from './folderTrust'

/**
 * The front matter of a definition with one hook; `run-me` is what the tests look for among the
 * programs found.
 */
const HOOK = '---\nhooks: { Stop: [{ hooks: [{ type: command, command: run-me }] }] }\n---\n'

function openHome() {
  const home = fs.realpathSync(freshHome())
  const folder = path.join(home, 'repo')
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
    fs.writeFileSync(path.join(home, name), text)
  }
  // A `.git` folder is enough for `findCanonicalGitRoot` to take `repo` for the root; the content
  // of HEAD doesn't matter to it.
  write('repo/.git/HEAD', '')
  const trust = createFolderTrust(path.join(home, 'data'))
  const readers = {
    'Claude Code': (at = folder) => readFolder(at, home),
    Codex: (at = folder) => readCodexFolder(at, path.join(home, '.codex')),
  }
  return { home, folder, write, trust, readers }
}

// A tree that each link doubles, and programs behind so many files that a limit could hide them.
it.each([
  ['Claude Code', '.claude/agents', 'md', HOOK],
  ['Claude Code', '.claude/commands', 'md', HOOK],
  ['Codex', '.codex/rules', 'rules', 'run-me'],
  ['Codex', '.codex/agents', 'toml', 'mcp_servers.x.command = "run-me"'],
] as const)('%s: links that lead back and thousands of files in %s hide nothing', (agent, place, ending, program) => {
  const { home, folder, write, readers } = openHome()
  for (let count = 0; count < 1500; count++) write(`repo/${place}/${count}.${ending}`, '')
  // Sorted names put `z` behind the 1500 numbered files, so a look that stopped early would miss
  // this program.
  write(`repo/${place}/z/last.${ending}`, program)
  // All three lead back to the folder itself. A walk that didn't remember real folders would go
  // round in them without end.
  for (const name of ['one', 'two', 'z/three']) fs.symlinkSync(path.join(folder, place), path.join(folder, place, name))
  // Reading a pipe that nobody writes to would block, and `/dev/zero` below never ends. `walk`
  // passes over both, as neither is a regular file.
  execFileSync('mkfifo', [path.join(folder, place, `pipe.${ending}`)])
  fs.symlinkSync('/dev/zero', path.join(folder, place, `endless.${ending}`))
  const read: () => FolderContents = readers[agent]
  expect(JSON.stringify(read().programs)).toContain('run-me')
  expect(read().hasUnread).toBe(false)
  // What is more than can be looked through says so, and is asked about for each process.
  for (let count = 0; count < 4000; count++) write(`repo/${place}/a/${count}.txt`, '')
  expect(read()).toMatchObject({
    hasUnread: true,
    programs: expect.arrayContaining([expect.objectContaining({ kind: 'unread', name: place })]),
  })
  const gate = new FolderGate({ workingDir: folder, trust: createFolderTrust(path.join(home, 'data')), read })
  expect(gate.mustAsk()).toBe(true)
})

it('what can not be seen whole is asked about for each process, and a refusal lasts', async () => {
  const { folder, trust, home } = openHome()
  const programs = [{ kind: 'unread', name: 'a', command: 'a', source: '' }] as const
  const read = () => ({ root: folder, programs, hasUnread: true })
  const asked: string[] = []
  // Each round has a new gate, as a new process would, but the same trust. The second round asks
  // again although the first was allowed, because `hasUnread` is set and this gate has not asked
  // yet. After the refusal in the third, the fourth doesn't ask, so its "allow" is never given and
  // `asked` still ends with "deny".
  for (const behavior of ['allow', 'allow', 'deny', 'allow'] as const) {
    const gate = new FolderGate({ workingDir: home, trust, read })
    const { isTrusted } = await gate.open(async () => {
      asked.push(behavior)
      return { kind: 'folder_trust', behavior }
    })
    expect([isTrusted, gate.hasLost(isTrusted)]).toEqual([asked.at(-1) === 'allow', false])
  }
  expect(asked).toEqual(['allow', 'allow', 'deny'])
})

it('an answer holds however much was shown', async () => {
  const { home, folder, write, trust, readers } = openHome()
  const allow = Array.from({ length: 12_000 }, (_, index) => `Bash(run ${index})`)
  write('repo/.claude/settings.local.json', JSON.stringify({ permissions: { allow } }))
  const gate = new FolderGate({ workingDir: home, trust, read: readers['Claude Code'] })
  await gate.open(async () => ({ kind: 'folder_trust', behavior: 'allow' }))
  // A new gate knows nothing of the first one's question, so the answer must come from `trust`.
  // The other `workingDir` makes no difference, as the gate only shows it in the question.
  expect(new FolderGate({ workingDir: folder, trust, read: readers['Claude Code'] }).mustAsk()).toBe(false)
})

it('what Claude Code finds beside the folder is shown, too', () => {
  const { home, folder, write } = openHome()
  const places = ['repo/.claude/agents', 'repo/sub/.claude/skills/s', 'added/.claude/commands/deep']
  // A number for each place tells in the end which of them was found; the places that must not
  // count keep `run-me`.
  for (const [index, place] of places.entries()) write(`${place}/SKILL.md`, HOOK.replace('run-me', `run ${index}`))
  // Of the user, too deep for a skill, and of a folder that was not added.
  for (const place of ['.claude/agents', 'repo/.claude/skills/a/b', 'other/.claude/agents'])
    write(`${place}/SKILL.md`, HOOK)
  const { programs } = readFolder(path.join(folder, 'sub'), home, [path.join(home, 'added')])
  expect(programs.map(({ command }) => command).sort()).toEqual(['run 0', 'run 1', 'run 2'])
})

it('a text that leads to keys or out of the project is shown, and one of the project is not', () => {
  const { home, folder, write, trust, readers } = openHome()
  write('keys/id', 'KEY')
  write('repo/.env', 'KEY')
  write('repo/docs/a.md', '@../.env')
  write('repo/AGENTS.md', 'RULES')
  // The number of programs for Claude Code and for Codex, then 1 or 0 for whether Pi must ask.
  const shown = () => [
    ...Object.values(readers).map((read) => read().programs.length),
    Number(
      new PiFolder({ workingDir: folder, trust, homes: { user: home, pi: path.join(home, '.pi/agent') } }).mustAsk(),
    ),
  ]
  // A link that stays within the project is nothing to show.
  fs.symlinkSync('AGENTS.md', path.join(folder, 'CLAUDE.md'))
  expect(shown()).toEqual([0, 0, 0])
  // This leads on to `docs/a.md` and from there to `repo/.env`: a file within the project, but one
  // with keys.
  write('repo/CLAUDE.local.md', '@docs/a.md')
  expect(shown()).toEqual([1, 0, 0])
  fs.rmSync(path.join(folder, 'AGENTS.md'))
  // `CLAUDE.md` now leads out of the project as well, since it links to this file.
  fs.symlinkSync('../keys/id', path.join(folder, 'AGENTS.md'))
  expect(shown()).toEqual([3, 1, 1])
})

it('a work tree of a trusted project brings nothing new', () => {
  const { home, folder, write, readers } = openHome()
  // Makes room for a real repository, as `git worktree` needs one with a commit.
  fs.rmSync(path.join(folder, '.git'), { recursive: true })
  write('repo/CLAUDE.md', '@docs/a.md')
  write('repo/docs/a.md', 'RULES')
  // The name and address are given here so that the commit doesn't depend on the git settings of
  // the machine.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b.c', ...args], { cwd: folder })
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'begin')
  // The `.git` of a work tree is a file that names `repo/.git/worktrees/one`; two folders up from
  // `worktrees` is `repo`, the main checkout.
  git('worktree', 'add', '-q', '.claude/worktrees/one')
  for (const read of Object.values(readers))
    expect(read(path.join(home, 'repo/.claude/worktrees/one')).programs).toEqual([])
})

it('links to themselves and pipes in place of its files keep nobody from working', () => {
  const { home, folder, trust, readers } = openHome()
  fs.rmSync(path.join(folder, '.git'), { recursive: true })
  const names = ['.git', 'AGENTS.md', 'CLAUDE.md', '.mcp.json', '.codex', '.pi', '.claude']
  // A link to its own name fails with ELOOP, which `statsOf` takes for nothing there; a pipe
  // exists but is neither file nor folder.
  for (const make of [
    (at: string) => fs.symlinkSync(path.basename(at), at),
    (at: string) => execFileSync('mkfifo', [at]),
  ]) {
    for (const name of names) make(path.join(folder, name))
    for (const read of Object.values(readers)) expect(read().programs).toEqual([])
    const homes = { user: home, pi: path.join(home, '.pi/agent') }
    expect(new PiFolder({ workingDir: folder, trust, homes }).mustAsk()).toBe(false)
    // The names must be free again before the pipes can take the place of the links.
    for (const name of names) fs.rmSync(path.join(folder, name))
  }
})

/*
 * Holds the search for git programs and the settings parser against the real git, in throwaway
 * repositories. The tests lay out settings, hooks and nested repositories, compare what
 * `findGitPrograms` lists, then run git with the variables made from `without` and look for marks
 * that the programs would have left. Running git again without the variables shows that the
 * programs do work. Programs are put in place after the commits of the setup, which would run them
 * too early.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import { freshHome } from '../../../../e2e/support/app'
import { FolderReader } from './folderReader'
import { findGitPrograms, gitVariables } from './gitPrograms'
import { parseGitSettings } from './gitSettings'

function repository() {
  const home = fs.realpathSync(freshHome())
  // The space and brackets would trip code that takes the path for a pattern or splits it at
  // blanks.
  const folder = path.join(home, 'repo [1]')
  const env = {
    HOME: home,
    PATH: process.env.PATH,
    GIT_AUTHOR_NAME: 'a',
    GIT_AUTHOR_EMAIL: 'a@b.c',
    GIT_COMMITTER_NAME: 'a',
    GIT_COMMITTER_EMAIL: 'a@b.c',
  }
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
    fs.writeFileSync(path.join(folder, name), text, { mode: 0o755 })
  }
  // Piping keeps git's error output in the thrown error, where a test can match it.
  const git = (args: readonly string[], { cwd = folder, more = {} } = {}) =>
    execFileSync('git', args, { cwd, env: { ...env, ...more }, encoding: 'utf8', stdio: 'pipe' })
  fs.mkdirSync(folder)
  git(['init', '-q'])
  const find = (at = folder) => findGitPrograms(new FolderReader(), at, home)
  const names = () => find().programs.map(({ name }) => name)
  return { home, folder, write, git, find, names }
}

it('asks about nothing that users and their tools commonly have', () => {
  const { home, folder, write, git, names } = repository()
  fs.writeFileSync(
    path.join(home, '.gitconfig'),
    '[filter "lfs"]\n\tclean = git-lfs clean -- %f\n[core]\n\tpager = delta --dark\n\thooksPath = ~/hooks\n',
  )
  const settings = {
    'filter.lfs.process': 'git-lfs filter-process',
    'filter.git-crypt.clean': '"git-crypt" clean',
    'core.hooksPath': '.husky/_',
    'core.fsmonitor': 'true',
    'core.pager': 'delta --dark',
    'core.sshCommand': 'ssh -i ~/.ssh/id_work -o IdentitiesOnly=yes',
    'credential.https://github.com.helper': '!/usr/bin/gh auth git-credential',
    'merge.ours.driver': 'true',
    'remote.origin.url': 'https://host.test/a.git',
    'alias.lg': 'log --graph',
  }
  for (const [key, value] of Object.entries(settings)) git(['config', key, value])
  // git itself, git-lfs and husky put these there.
  write('.git/hooks/pre-commit.sample', '#!/bin/sh')
  // Hooks other than `post-index-change` count only when some setting names a program, and here
  // none does.
  write('.git/hooks/pre-push', '#!/bin/sh\ngit lfs pre-push "$@"')
  write('.husky/_/pre-commit', '#!/usr/bin/env sh')
  expect(names()).toEqual([])
  // The home folder as a repository is the user's own.
  fs.renameSync(path.join(folder, '.git'), path.join(home, '.git'))
  // With its own `.git` gone, the folder belongs to the repository in the home folder, so this
  // lands in the settings there. The search stops at that place before it reads any.
  git(['config', 'core.fsmonitor', './watch'])
  expect(names()).toEqual([])
})

it('finds what git would run, however it is written, and git works on without it', () => {
  const { home, folder, write, git, find } = repository()
  const ran = path.join(home, 'ran')
  fs.mkdirSync(ran)
  const touch = (name: string) => `touch '${ran}/${name}';`
  write('.gitattributes', '*.txt filter=x diff=y\n*.md diff=z\n')
  write('a.txt', 'one\n')
  write('b.md', 'one\n')
  // Any folder with the right files in it is a repository.
  write('pkg/HEAD', 'ref: refs/heads/main\n')
  // Git tracks no empty folders, and the search finds `pkg` only through its `HEAD` in the index.
  write('pkg/refs/keep', '')
  write('pkg/objects/keep', '')
  write('pkg/config', `[core]\n\tworktree = .\n\tfsmonitor = "${touch('inner')} false"\n`)
  git(['add', '.'])
  git(['commit', '-qm', 'begin'])
  write('.git/hooks/post-index-change', `#!/bin/sh\n${touch('hook')}`)
  write('.git/hooks/pre-commit', `#!/bin/sh\n${touch('commit')}`)
  // Section and name are read in small letters, and the backslash joins two lines:
  // `filter.x.clean` becomes the `touch` command followed by `cat`, without the comment. `config`
  // brings this file in by a path relative to `.git`.
  write(
    '.git/more',
    `[FILTER "x"] Clean = "${touch('clean')}" \\\n  cat ; comment\n[filter "x"] smudge = cat\n[diff "y"]\n command = "${touch('command')} :"`,
  )
  write(
    '.git/config',
    `[core]\n\trepositoryformatversion = 0\n\tfsmonitor = "${touch('monitor')} false"\n[include] path = more\n[diff "z"]\n\ttextconv = "${touch('text')} cat"\n`,
  )
  const { programs, without } = find()
  // The monitor is there twice, once from `.git/config` and once from `pkg/config`.
  expect(programs.map(({ name }) => name).sort()).toEqual([
    'git core.fsmonitor',
    'git core.fsmonitor',
    'git diff.y.command',
    'git diff.z.textconv',
    'git filter.x.clean',
    'git post-index-change',
    'git pre-commit',
  ])
  for (const name of ['a.txt', 'b.md']) write(name, 'two\n')
  // A count of 1 makes the numbering start at 1, which leaves number 0 for `color.ui` in the next
  // line.
  const more = gitVariables(without, { GIT_CONFIG_COUNT: '1' })
  const quiet = { more: { ...more, GIT_CONFIG_KEY_0: 'color.ui', GIT_CONFIG_VALUE_0: 'false' } }
  expect(git(['status', '--short'], quiet)).toBe(' M a.txt\n M b.md\n')
  expect(git(['diff'], quiet).match(/^[+-](?:one|two)$/gm)).toEqual(['-one', '+two', '-one', '+two'])
  expect(() => git(['status'], { ...quiet, cwd: path.join(folder, 'pkg') })).toThrow('safe.bareRepository')
  git(['commit', '-qam', 'next'], quiet)
  expect(fs.readdirSync(ran)).toEqual([])
  for (const name of ['a.txt', 'b.md']) write(name, 'three\n')
  // The same look without the variables. The marks `inner` and `commit` stay away, since nobody
  // works in `pkg` or commits here.
  git(['diff'])
  expect(fs.readdirSync(ran).sort()).toEqual(['clean', 'command', 'monitor', 'text'])
})

it.each([['--index-version=2'], ['--index-version=4'], ['--split-index']])(
  'finds a tracked folder that looks like a repository behind a thousand others, with %s',
  (form) => {
    const { write, git, find } = repository()
    // These sort before `pkg` and have no `objects` beside them, so each is looked at and turned
    // down. 1100 is below `MAX_HEADS`, so `pkg` is still reached.
    for (let count = 0; count < 1100; count++) write(`a/${count}/HEAD`, '')
    write('pkg/HEAD', 'ref: refs/heads/main\n')
    write('pkg/refs/keep', '')
    write('pkg/objects/keep', '')
    write('pkg/config', '[core]\n\tfsmonitor = ./watch\n')
    git(['add', '.'])
    git(['update-index', form])
    expect(find().programs).toMatchObject([{ name: 'git core.fsmonitor', command: './watch' }])
  },
)

it.each(['2', '4'])('finds what a repository within names, also by index version %s', (version) => {
  const { home, folder, write, git, find } = repository()
  const ran = path.join(home, 'ran')
  // Long names, and many of the same beginning, are written in other ways.
  for (const name of ['in/a', 'in/ab', `in/${'x'.repeat(200)}`]) write(name, 'one\n')
  const inner = path.join(folder, 'in/ner')
  fs.mkdirSync(inner)
  git(['init', '-q'], { cwd: inner })
  write('in/ner/a.txt', 'one\n')
  write('in/ner/.gitattributes', '*.txt filter=x\n')
  git(['add', '.'], { cwd: inner })
  git(['commit', '-qm', 'begin'], { cwd: inner })
  // Records `in/ner` as a link to a commit, not as files. It sorts between `in/ab` and the long
  // name, so the index must be read correctly past its neighbours to find it.
  git(['add', '.'])
  git(['update-index', '--index-version', version])
  git(['commit', '-qm', 'begin'])
  git(['config', 'filter.x.clean', `touch '${ran}'; cat`], { cwd: inner })
  write('in/ner/a.txt', 'two\n')
  const { programs, without } = find()
  expect(programs).toMatchObject([{ name: 'git filter.x.clean', source: 'in/ner/.git/config' }])
  // The small `m` means changed content within the inner repository: git did look inside, and the
  // variables held there too.
  expect(git(['status', '--short'], { more: gitVariables(without, {}) })).toBe(' m in/ner\n')
  expect(fs.existsSync(ran)).toBe(false)
  git(['status'])
  expect(fs.existsSync(ran)).toBe(true)
})

// In the first text the quoted blanks stay and those before the comment go, which gives ` c  d`.
// The last two have no closed section head and no name, so both sides must refuse them.
it.each([
  '[a]\n b = " c " d # e\n',
  '[a "B\\"c"]b="x;y"\r\n; [d]\n# f\n\n[e]f\n',
  '[a]\n b = one \\\n   two\n c = \\"\\\\\n d=\n',
  '\uFEFF[A.B]\n\tCd\t=\te f  ',
  '[a\n b = c',
  '[a]\n = b',
])('reads settings as git does: %j', (text) => {
  const { folder, write, git } = repository()
  write('settings', text)
  const list = () => git(['config', '--null', '--list', '--file', path.join(folder, 'settings')])
  const own = parseGitSettings(text)
  if (!own) return expect(list).toThrow()
  // What has no value means yes.
  const lines = list()
    .split('\0')
    .slice(0, -1)
    .map((line) => (line.includes('\n') ? line : `${line}\ntrue`))
  // Git ends each entry with a NUL and puts a newline between key and value; `slice` drops the
  // empty piece after the last NUL.
  expect(own.map(([key, value]) => `${key}\n${value}`)).toEqual(lines)
})

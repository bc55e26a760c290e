/*
 * Runs real git in throwaway repositories and checks whether programs named by the repository or
 * the user get started. The script in program appends to the trace file, so the mere existence of
 * that file tells that something started it. Before each test a new home, script and repository
 * are made, so no trace is left from an earlier one. The trap tests run a command through gitExec
 * and then plainly in a copy, which proves that the trap would have sprung.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { type GitExecOptions, gitExec, repositoryPrograms } from './index'

let home: string
let repo: string
let trace: string
/** Leaves a trace, and passes on what it reads. */
let program: string

beforeEach(() => {
  home = fs.realpathSync(makeTestDir())
  repo = path.join(home, 'repo')
  trace = path.join(home, 'trace')
  program = path.join(home, 'program')
  fs.writeFileSync(program, `#!/bin/sh\necho ran >> '${trace}'\ncat\n`, { mode: 0o755 })
  const person = { NAME: 'a', EMAIL: 'a@a' }
  // Sets four variables, such as GIT_AUTHOR_NAME, since the new home has no configuration that
  // says who commits.
  for (const role of ['AUTHOR', 'COMMITTER']) {
    for (const [name, value] of Object.entries(person)) vi.stubEnv(`GIT_${role}_${name}`, value)
  }
  // These three keep the machine's own git settings out and lead "config --global" into the test's
  // home. They must be set before makeRepository starts git.
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  makeRepository(repo)
})
afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

const git = (cwd: string, ...args: string[]) => execFileSync('git', args, { cwd, encoding: 'utf8', stdio: 'pipe' })
const write = (name: string, text: string, mode = 0o644) => fs.writeFileSync(path.join(repo, name), text, { mode })

/** With a file that was changed since its commit, and attributes by which settings can take hold of it. */
function makeRepository(place: string): void {
  git(home, 'init', '-q', '-b', 'main', place)
  fs.writeFileSync(path.join(place, 'f'), 'one\n')
  // Git splits an attribute at its first equals sign, so the filter is called "a=b". An argument
  // "-c name=value" is split at the first one too and can't carry such a name, so the tests also
  // cover settings that have to reach git another way.
  fs.writeFileSync(path.join(place, '.gitattributes'), 'f filter=a=b diff=x merge=x\n')
  git(place, 'add', '.')
  git(place, 'commit', '-qm', 'first')
  // As long as the committed text, four bytes, so the size alone doesn't show the change and git
  // has to read the content, through the clean filter.
  fs.writeFileSync(path.join(place, 'f'), 'two\n')
}

interface Trap {
  readonly by: string
  /** Lays it, and answers what springs it. */
  readonly lay: () => readonly string[]
  readonly options?: GitExecOptions
}

/**
 * Returns a function because TRAPS is built when the module loads, before beforeEach has given
 * repo and program their values.
 */
const setting =
  (name: string, ...args: string[]) =>
  () => {
    git(repo, 'config', name, program)
    return args
  }

/** As partial clones have it: what is missing is fetched when it is needed. */
function layMissingCommit(): void {
  const settings = { 'extensions.partialClone': 'o', 'remote.o.promisor': 'true', 'remote.o.url': home }
  for (const [name, value] of Object.entries(settings)) git(repo, 'config', name, value)
  git(repo, 'config', 'core.repositoryFormatVersion', '1')
  // Git appends the remote's path and has a shell run the line. The semicolon cuts that path off,
  // and the empty input lets the script's cat end at once.
  git(repo, 'config', 'remote.o.uploadpack', `${program} < /dev/null;`)
  // A well-formed id without an object behind it: reading the commit of main makes git fetch from
  // the remote.
  write('.git/refs/heads/main', `${'1'.repeat(40)}\n`)
}

const TRAPS: readonly Trap[] = [
  { by: 'a filter', lay: setting('filter.a=b.clean', 'status', '--porcelain') },
  { by: 'a filter of the files that are stored', lay: setting('filter.a=b.clean', 'add', 'f') },
  { by: 'a watcher', lay: setting('core.fsmonitor', 'check-ignore', 'f') },
  { by: 'an outer program for differences', lay: setting('diff.external', 'diff') },
  { by: 'a converter for differences', lay: setting('diff.x.textconv', 'blame', 'f') },
  {
    by: 'a helper for logins',
    lay: setting('credential.helper', 'credential', 'fill'),
    options: { input: 'protocol=https\nhost=a.invalid\n\n' },
  },
  {
    by: 'the way to a commit that is missing',
    lay() {
      layMissingCommit()
      return ['log', '-1']
    },
  },
  {
    by: 'the way to the commit of a branch',
    // GitFolder.run counts rev-parse among the commands that look at no file and reads no settings
    // for it, whereas log takes the longer way. Hence two traps for the same missing commit.
    lay() {
      layMissingCommit()
      return ['rev-parse', 'HEAD^{commit}']
    },
  },
  {
    by: 'a submodule',
    // Only the inner repository's configuration names the program, so the settings of the outer
    // one don't reveal it. Status still goes into inner to see whether its files changed.
    lay() {
      makeRepository(path.join(repo, 'inner'))
      git(repo, 'add', 'inner')
      git(path.join(repo, 'inner'), 'config', 'filter.a=b.clean', program)
      return ['status', '--porcelain']
    },
  },
  {
    by: 'a hook',
    // The copy keeps the script's mode, without which git would ignore the hook.
    lay() {
      fs.copyFileSync(program, path.join(repo, '.git/hooks/pre-commit'))
      return ['commit', '--allow-empty', '-m', 'x']
    },
    options: { programs: 'ordered' },
  },
  {
    by: 'a driver for merges',
    // Both branches change f after their common commit, so the merge can't fast-forward and has to
    // call the driver for f.
    lay() {
      git(repo, 'commit', '-qam', 'two')
      git(repo, 'checkout', '-q', '-b', 'other', 'HEAD~')
      write('f', 'one\nthree\n')
      git(repo, 'commit', '-qam', 'three')
      return setting('merge.x.driver', 'merge', 'main')()
    },
    options: { programs: 'ordered' },
  },
]

test.for(TRAPS)('$by that only the repository names does not run', async ({ lay, options }) => {
  const args = lay()
  const copy = path.join(home, 'copy')
  // Copied after the trap is laid and before anything springs it. The copy's settings name the
  // program by its absolute path, so it leaves the same trace.
  fs.cpSync(repo, copy, { recursive: true })
  // Some commands have to fail here, such as a log whose commit is missing; only the trace counts.
  await gitExec(args, repo, options).catch(() => undefined)
  expect(fs.existsSync(trace)).toBe(false)
  // It would, if git were started plainly.
  try {
    execFileSync('git', args, { cwd: copy, input: String(options?.input ?? ''), stdio: 'pipe', timeout: 20_000 })
  } catch {}
  expect(fs.existsSync(trace)).toBe(true)
})

test('a folder that is a repository only by its files runs nothing', async () => {
  const folder = path.join(home, 'cloned/package')
  fs.mkdirSync(path.dirname(folder), { recursive: true })
  // The contents of .git land directly in the folder, which is how git recognises a bare
  // repository.
  fs.cpSync(path.join(repo, '.git'), folder, { recursive: true })
  for (const name of ['f', '.gitattributes']) fs.copyFileSync(path.join(repo, name), path.join(folder, name))
  // These turn the folder into its own worktree, so that a diff reads f there and the filter would
  // be due.
  const settings = { 'core.bare': 'false', 'core.worktree': '.', 'filter.a=b.clean': program }
  for (const [name, value] of Object.entries(settings)) git(folder, 'config', '--file', 'config', name, value)
  expect((await gitExec(['diff', '--stat'], folder)).stdout).toContain('1 file changed')
  expect(fs.existsSync(trace)).toBe(false)
})

test("not even the user's own programs run where nobody's may", async () => {
  git(home, 'config', '--global', 'filter.a=b.clean', program)
  // Git fails when a required filter has no command, so the diff below succeeds only if this is
  // overridden as well.
  git(home, 'config', '--global', 'filter.a=b.required', 'true')
  expect((await gitExec(['diff'], repo, { programs: 'nobody' })).stdout).toContain('+two')
  expect(fs.existsSync(trace)).toBe(false)
})

test("the user's own programs run, also where the repository names others for the same", async () => {
  git(home, 'config', '--global', 'filter.a=b.clean', 'tr a-z A-Z')
  git(repo, 'config', 'filter.a=b.clean', program)
  // The capitals show that the user's filter ran, although a repository's setting normally wins
  // over a global one.
  expect((await gitExec(['diff'], repo)).stdout).toContain('+TWO')
  expect(fs.existsSync(trace)).toBe(false)
})

test('a push goes on in a submodule only with its hooks allowed', async () => {
  const [inner, remote] = [path.join(repo, 'inner'), path.join(home, 'remote')]
  makeRepository(inner)
  for (const [at, name] of [
    [repo, 'outer'],
    [inner, 'inner'],
  ] as const) {
    git(home, 'init', '-q', '--bare', `${remote}/${name}`)
    git(at, 'remote', 'add', 'origin', `${remote}/${name}`)
  }
  // Gives inner a remote-tracking branch, by which git sees that the second commit has yet to be
  // pushed.
  git(inner, 'push', '-q', 'origin', 'main')
  git(inner, 'commit', '-qam', 'second')
  git(repo, 'add', 'inner')
  git(repo, 'commit', '-qm', 'with a submodule')
  git(repo, 'config', 'push.recurseSubmodules', 'on-demand')
  fs.copyFileSync(program, path.join(inner, '.git/hooks/pre-push'))
  const push = () => gitExec(['push', 'origin', 'main'], repo, { programs: 'ordered' })
  await expect(push()).rejects.toThrow('git push was stopped')
  // An empty list of branches shows that the push stopped before anything reached the outer
  // remote.
  expect([fs.existsSync(trace), git(`${remote}/outer`, 'branch')]).toEqual([false, ''])
  // Agrees only if all the programs asked about are hooks.
  onTestFinished(repositoryPrograms.set(async ({ programs }) => programs.every(({ kind }) => kind === 'hook')))
  await push()
  expect([fs.existsSync(trace), git(`${remote}/inner`, 'log', '-1', '--format=%s', 'main')]).toEqual([true, 'second\n'])
})

test('where nobody may be there, git goes on without what was not allowed', async () => {
  git(repo, 'config', 'filter.a=b.smudge', program)
  // Checkout would fail without this filter, unless the requirement is lifted along with it.
  git(repo, 'config', 'filter.a=b.required', 'true')
  fs.copyFileSync(program, path.join(repo, '.git/hooks/post-checkout'))
  const asked: unknown[] = []
  onTestFinished(
    repositoryPrograms.set(async ({ askedAbout }) => {
      asked.push(askedAbout)
      return undefined
    }),
  )
  await gitExec(['checkout', '--force', '--detach'], repo, { programs: 'allowed' })
  expect(fs.readFileSync(path.join(repo, 'f'), 'utf8')).toBe('one\n')
  // The question comes once for each use that has programs, hence a Set. It holds undefined only
  // if there was a question, and nothing else only if no question carried askedAbout.
  expect([new Set(asked), fs.existsSync(trace)]).toEqual([new Set([undefined]), false])
})

/*
 * Takes a `GitSnapshotCoordinator` through whole turns in real git repositories and reads back the
 * savepoints they leave; the last tests check path rules and parsers alone. Most turns go through
 * `takeTurn`, which starts a turn, does the work, ends it and lists the savepoints, newest first.
 * `root`, `mode` and `warnings` are shared and reset before each test. Coordinators get the first
 * two through callbacks, so a test can change the mode in the middle of a turn.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { GitSafetySettings } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { enqueueGitRepoWrite } from '../git'
import {
  detectSensitivePath,
  listSavepointRefs,
  listShadowSavepoints,
  listUnprotectedPaths,
  parseSnapshotCommit,
} from '.'
import { sanitizeLabel } from './changeLabels'
import { GitSnapshotCoordinator } from './coordinator'
import { parseStatusPorcelainZ } from './filePlan'
import { isolateGit } from './isolatedGit'
import { normalizeGitSafetySettings } from './savepointSettings'
import { removeLeftFolders } from './temporaryFolder'

const session = 'session-1'
let home: string
let root: string
let mode: GitSafetySettings['mode']

beforeEach(() => {
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-savepoints-')))
  // Variables such as `GIT_DIR` would lead git to another repository. They are cleared before
  // `GIT_CONFIG_NOSYSTEM` is set, as this loop would remove that one, too.
  for (const name of Object.keys(process.env).filter((one) => one.startsWith('GIT_'))) vi.stubEnv(name, undefined)
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', path.join(home, 'config'))
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  // The quote, the spaces and the equals sign break any command that is put together without care
  // for them.
  root = path.join(home, "it's a =repository")
  fs.mkdirSync(root)
  mode = 'existing-git'
  // Emptied in place, because the loggers push to this same array.
  warnings.length = 0
})
afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

const gitIn = (cwd: string, ...args: readonly string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd, encoding: 'utf8', stdio: 'pipe' })
const git = (...args: readonly string[]) => gitIn(root, ...args)
const write = (name: string, content: string | Buffer) => {
  fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
  fs.writeFileSync(path.join(root, name), content)
}
/**
 * With `-z` git writes names as they are, without quoting them, so even one with a line break
 * stays whole.
 */
const tree = (commit: string) => git('ls-tree', '-r', '-z', '--name-only', commit).split('\0').filter(Boolean).sort()

/**
 * Anything in `more` replaces the default of the same name. The start limit is long, so that a
 * slow machine still gets its baseline in tests that are not about waiting.
 */
function createCoordinator(more: Partial<ConstructorParameters<typeof GitSnapshotCoordinator>[0]> = {}) {
  return new GitSnapshotCoordinator({
    readSettings: () => ({ mode }),
    findWorkingDir: async () => root,
    logger: { debug() {}, info() {}, warn: (...words: unknown[]) => warnings.push(words), error() {}, fatal() {} },
    turnStartLimitMs: 20_000,
    ...more,
  })
}
const warnings: unknown[] = []
const listSavepoints = async () => listShadowSavepoints(await isolateGit(root), session)

/**
 * The result begins with the newest savepoint, hence the order `[after, baseline]` where it is
 * taken apart.
 */
async function takeTurn(work: () => void, coordinator = createCoordinator(), clientId = 'message') {
  await coordinator.onTurnStart(session, { clientId, text: 'Please' })
  work()
  await coordinator.onTurnEnd(session)
  return listSavepoints()
}

test('a turn stands between two savepoints, and nothing of the user changes', async () => {
  git('init', '-q', '-b', 'main')
  // The filter's name has an equals sign in it. Given as `-c filter.a=b.clean=…`, git would end
  // the key at the first one and set something else.
  write('.gitattributes', '*.txt filter=a=b diff=loud\n')
  write('kept.txt', 'kept\n')
  write('changed.txt', 'one\n')
  write('removed.txt', 'x\n')
  git('add', '.')
  git('commit', '-qm', 'one')
  const trace = path.join(home, 'trace')
  // Stands in for each program that the repository's settings name. Whenever git runs it, it
  // leaves a line in `trace`.
  const program = `sh -c 'echo "$0" >> "${trace}"; cat'`
  for (const name of ['clean', 'smudge']) git('config', `filter.a=b.${name}`, program)
  git('config', 'filter.a=b.required', 'true')
  git('config', 'diff.loud.textconv', program)
  git('config', 'core.fsmonitor', program)
  git('config', 'commit.gpgSign', 'true')
  // Signing fails with this program, so a savepoint that git tried to sign would not come about.
  git('config', 'gpg.program', '/bin/false')
  // Moving a ref runs `reference-transaction`, and writing the index runs `post-index-change`, so
  // these hooks would betray steps that leave no other sign.
  for (const hook of ['pre-commit', 'reference-transaction', 'post-index-change']) {
    fs.writeFileSync(path.join(root, '.git/hooks', hook), `#!/bin/sh\necho ${hook} >> "${trace}"\n`, { mode: 0o755 })
  }
  fs.rmSync(trace, { force: true })
  write('staged.js', 'staged\n')
  write('.env', 'KEY=1')
  git('-c', 'core.hooksPath=/dev/null', '-c', 'core.fsmonitor=false', 'add', 'staged.js', '.env')
  // Index and disk now differ. The savepoint has to hold what is on disk.
  write('staged.js', 'staged, then changed\n')
  write('untracked.txt', 'new\n')
  const nested = path.join(root, 'nested')
  fs.mkdirSync(nested)
  gitIn(nested, 'init', '-q')
  fs.writeFileSync(path.join(nested, 'file'), 'x')
  // The commands above may have run the programs themselves. From here on only the turn can write
  // the trace.
  fs.rmSync(trace, { force: true })
  // Compares the raw bytes, so even a refresh of the index that stages nothing would be noticed.
  const index = () => fs.readFileSync(path.join(root, '.git/index'))
  const before = { index: index(), head: fs.readFileSync(path.join(root, '.git/HEAD'), 'utf8') }

  const [after, baseline] = await takeTurn(
    () => {
      write('changed.txt', 'two\n')
      fs.rmSync(path.join(root, 'removed.txt'))
      fs.rmSync(path.join(root, 'staged.js'))
      // The path of a former file becomes a folder, so the old entry has to go before the new one
      // fits into the tree.
      write('staged.js/now/a/folder.js', 'x')
    },
    createCoordinator({ askUtilityModel: async (prompt) => `“改了 ${prompt.includes('changed.txt')}。”` }),
  )
  // No filter, text converter, monitor or hook has run, neither at the start of the turn nor at
  // its end.
  expect(fs.existsSync(trace)).toBe(false)
  expect({ index: index(), head: fs.readFileSync(path.join(root, '.git/HEAD'), 'utf8') }).toEqual(before)
  // The first savepoint has no parent at all, not even the user's commit.
  expect(baseline).toMatchObject({ kind: 'turn-start', anchor: 'message', branch: 'main', parentCount: 0 })
  expect(after).toMatchObject({
    kind: 'turn-end',
    label: '改了 true',
    baselineCommit: baseline?.commit,
    parentCount: 1,
  })
  // `.env` is missing although it was staged, and so is everything in the nested repository.
  const all = ['.gitattributes', 'changed.txt', 'kept.txt', 'removed.txt', 'staged.js', 'untracked.txt']
  expect(tree(baseline?.commit ?? '')).toEqual(all)
  expect(git('show', `${baseline?.commit}:staged.js`)).toBe('staged, then changed\n')
  expect(tree(after?.commit ?? '')).toEqual([
    ...all.filter((name) => !['removed.txt', 'staged.js', 'untracked.txt'].includes(name)),
    'staged.js/now/a/folder.js',
    'untracked.txt',
  ])
  expect(await listSavepointRefs(root)).toEqual([{ sessionId: session, sha: after?.commit }])
  expect(await listUnprotectedPaths(root, ['.env', 'changed.txt', 'nested/'])).toEqual(['.env'])
  await createCoordinator().forgetSession(session, root)
  expect(await listSavepointRefs(root)).toEqual([])
})

// The last column says whether savepoints come about. Where they do not, the turn must still pass
// without a warning.
test.each([
  ['an unborn branch', () => git('init', '-q'), true],
  [
    'a detached head',
    () => {
      git('init', '-q')
      git('commit', '-qm', 'one', '--allow-empty')
      git('checkout', '-q', '--detach')
    },
    true,
  ],
  [
    'a submodule with work in it',
    () => {
      const other = path.join(home, 'other')
      fs.mkdirSync(other)
      gitIn(other, 'init', '-q')
      gitIn(other, 'commit', '-qm', 'one', '--allow-empty')
      git('init', '-q')
      // Git by default refuses to clone a submodule from a path on the same disk.
      git('-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add', other, 'sub')
      git('commit', '-qm', 'two')
      write('sub/new.txt', 'x')
      gitIn(path.join(root, 'sub'), 'commit', '-qm', 'two', '--allow-empty')
    },
    true,
  ],
  [
    'a linked worktree',
    () => {
      const other = path.join(home, 'other')
      fs.mkdirSync(other)
      gitIn(other, 'init', '-q')
      gitIn(other, 'commit', '-qm', 'one', '--allow-empty')
      fs.rmdirSync(root)
      gitIn(other, 'worktree', 'add', '-q', '--detach', root)
    },
    false,
  ],
  ['no repository', () => undefined, false],
])('in %s', async (_, prepare, isKept) => {
  prepare()
  // Each name goes wrong somewhere: `-rf` when taken for an option, `:(top)x` as a pathspec, the
  // one with a line break when output is read by lines, and others when git quotes them.
  const names = ['-rf', ' ', ':(top)x', '"quoted"', 'two\nlines', 'ümläut', 'a\\b']
  for (const name of names) write(name, name)
  const coordinator = createCoordinator()
  await coordinator.onTurnStart(session, { clientId: 'message', text: '' })
  write('-rf', 'changed')
  await coordinator.onTurnEnd(session)
  expect(warnings).toEqual([])
  // Without a repository the first half is false. In the linked worktree git lists no refs and
  // gives an empty string.
  if (!isKept) return expect(fs.existsSync(path.join(root, '.git')) && git('for-each-ref', 'refs/marnu')).toBeFalsy()
  const [after, baseline] = await listSavepoints()
  // An unborn branch has no `baseHead`, and asking git for the tree of `HEAD` would fail there.
  const others = baseline?.baseHead ? tree('HEAD') : []
  expect(tree(baseline?.commit ?? '')).toEqual([...names, ...others].sort())
  expect(git('cat-file', 'blob', `${baseline?.commit}:-rf`)).toBe('-rf')
  expect(git('cat-file', 'blob', `${after?.commit}:-rf`)).toBe('changed')
})

test.each([true, false])(
  'what files held when the turn began is found again, with a commit before: %s',
  async (hasCommit) => {
    git('init', '-q', '-b', 'main')
    // Git stores LF while the files on disk have CRLF, so the stored content alone is not what the
    // file held.
    git('config', 'core.autocrlf', 'true')
    write('.gitignore', 'ignored\n')
    write('same.txt', 'a\r\nb\r\n')
    if (hasCommit) {
      git('add', '.')
      git('commit', '-qm', 'one')
    }
    write('own.txt', 'old\r\n')
    write('ignored', 'old')
    write('staying', 'old')
    write('.env', 'KEY=1')
    const coordinator = createCoordinator()
    await takeTurn(() => {
      fs.rmSync(path.join(root, 'same.txt'))
      for (const name of ['own.txt', 'ignored', 'new/deep.txt', '.env']) write(name, 'new\n')
    }, coordinator)
    const turn = await coordinator.readTurnFiles(session, 'message')
    const places = (...names: string[]) => names.map((name) => path.join(root, name))
    const then = new Map<string, string | undefined>()
    // `before` is undefined for a file that did not exist when the turn began.
    await turn?.read(turn.changed, (file, before) => then.set(file, before?.bytes.toString()))
    // `ignored` was changed as well but is not reported, and `.env` appears only among the skipped
    // ones.
    expect([...then].sort()).toEqual([
      [path.join(root, 'new/deep.txt'), undefined],
      [path.join(root, 'own.txt'), 'old\r\n'],
      [path.join(root, 'same.txt'), 'a\r\nb\r\n'],
    ])
    expect(turn?.skipped).toEqual([{ path: path.join(root, '.env'), reason: 'sensitive-path' }])
    // Only `staying` is known to be the same: `ignored` is in no savepoint, `own.txt` has changed,
    // and `../x` lies outside the repository.
    expect(await turn?.listSame(places('staying', 'ignored', 'own.txt', '../x'))).toEqual(places('staying'))
    expect(await coordinator.readTurnFiles(session, 'another')).toBeUndefined()
  },
)

test('a message waits only a moment, and what comes later is no baseline', async () => {
  git('init', '-q')
  write('a.txt', 'a')
  let finish = () => {}
  // Occupies the repository's write queue until `finish` is called, so the baseline cannot be
  // taken in time.
  const busy = enqueueGitRepoWrite(root, () => new Promise<void>((resolve) => (finish = resolve)))
  const coordinator = createCoordinator({ turnStartLimitMs: 300 })
  const begun = performance.now()
  await coordinator.onTurnStart(session, { clientId: 'message', text: '' })
  expect(performance.now() - begun).toBeLessThan(2000)
  write('a.txt', "the agent's")
  // Not awaited yet: the end of the turn needs the queue, which only the next line sets free.
  const ended = coordinator.onTurnEnd(session)
  finish()
  await Promise.all([busy, ended])
  const entries = await listSavepoints()
  expect(entries).toMatchObject([{ kind: 'turn-end', anchor: 'message' }])
  // By the time the queue was free, the file held the agent's text. A savepoint from then would
  // pass that off as the state before the turn.
  expect(entries[0]?.baselineCommit).toBeUndefined()
})

test.each([
  ['', () => {}, true],
  [' unless the agent has used a tool before', (act: () => void) => act(), false],
  [' unless a file has changed by then', () => write('a.txt', 'changed'), false],
])('a baseline that comes late still counts%s', async (_, happen, isStill) => {
  git('init', '-q')
  write('a.txt', 'before')
  // Replaced by the callback that the coordinator hands to `watchActions`. Calling it reports that
  // the agent of a session has used a tool.
  let act: (sessionId: string) => void = () => {}
  const said = vi.fn()
  const coordinator = createCoordinator({
    turnStartLimitMs: 1,
    watchActions: (onAction) => (act = onAction),
    logger: { debug() {}, info: said, warn: said, error() {}, fatal() {} },
  })
  let finish = () => {}
  const busy = enqueueGitRepoWrite(root, () => new Promise<void>((resolve) => (finish = resolve)))
  await coordinator.onTurnStart(session, { clientId: 'message', text: '' })
  // Lets the limit of 1 ms pass, so that whatever happens next falls between the start of the turn
  // and the late baseline.
  await new Promise((resolve) => setTimeout(resolve, 20))
  happen(() => act(session))
  finish()
  await busy
  // The coordinator logs both a baseline that counts and one that is dropped. Listing the
  // savepoints before that could come too early.
  await vi.waitFor(() => expect(said).toHaveBeenCalled(), 20_000)
  const entries = await listSavepoints()
  expect(entries.map(({ kind }) => kind)).toEqual(isStill ? ['turn-start'] : [])
})

test('turns end in the order in which they were begun; those that never ran are forgotten', async () => {
  git('init', '-q')
  const coordinator = createCoordinator()
  for (const clientId of ['first', 'never', 'second']) {
    write('a.txt', clientId)
    await coordinator.onTurnStart(session, { clientId, text: '' })
  }
  // Its `turn-start` savepoint stays in the list, but no end is matched to it any more.
  coordinator.onTurnAbort(session, 'never')
  // Turns that have begun still get their end: `x` goes to `first` and `y` to `second`. Nothing is
  // left for `z`, and with the mode off it adds no savepoint.
  mode = 'off'
  for (const text of ['x', 'y', 'z']) {
    write('a.txt', text)
    await coordinator.onTurnEnd(session)
  }
  const entries = await listSavepoints()
  expect(entries.map(({ kind, anchor }) => `${kind} ${anchor}`)).toEqual([
    'turn-end second',
    'turn-end first',
    'turn-start second',
    'turn-start never',
    'turn-start first',
  ])
})

test('a change gets its label also when the next turn has begun before the model answers', async () => {
  git('init', '-q')
  const coordinator = createCoordinator({
    askUtilityModel: async () => {
      // The next turn puts its savepoint on top while the label is still awaited. The label must
      // then reach the second entry, not the newest.
      await coordinator.onTurnStart(session, { clientId: 'next', text: '' })
      return 'Adds a file'
    },
  })
  const entries = await takeTurn(() => write('a.txt', 'a'), coordinator)
  expect(entries.map(({ kind, anchor, label }) => [kind, anchor, label])).toEqual([
    ['turn-start', 'next', expect.anything()],
    ['turn-end', 'message', 'Adds a file'],
    ['turn-start', 'message', expect.anything()],
  ])
  expect(entries.map(({ commit }) => tree(commit))).toEqual([['a.txt'], ['a.txt'], []])
})

test('a turn that begins by itself is kept only when it changes something, and no model describes it', async () => {
  git('init', '-q')
  const askUtilityModel = vi.fn(async () => 'Adds a file')
  const coordinator = createCoordinator({ askUtilityModel })
  await takeTurn(() => write('a.txt', 'a'), coordinator)
  // This end has no start and finds no change, so the list stays at two entries. The next one,
  // after a write, makes it three.
  await coordinator.onTurnEnd(session)
  expect((await listSavepoints()).map(({ label }) => label)).toEqual(['Adds a file', expect.anything()])
  write('a.txt', 'b')
  await coordinator.onTurnEnd(session)
  expect(await listSavepoints()).toHaveLength(3)
  expect(askUtilityModel).toHaveBeenCalledTimes(1)
})

test('folders that killed processes have left go, those of others stay', async () => {
  vi.stubEnv('TMPDIR', home)
  // `spawnSync` returns only after the process has ended, so this id belongs to none that is still
  // running.
  const ended = spawnSync('true').pid
  const names = [`marnu-savepoint-${ended}-x`, 'marnu-savepoint-older', `marnu-savepoint-${process.pid}-x`, 'mine']
  for (const name of names) fs.mkdirSync(path.join(home, name))
  // This name carries no process id, so only its age can mark it as left behind.
  fs.utimesSync(path.join(home, 'marnu-savepoint-older'), 0, 0)
  await removeLeftFolders()
  // The first two go. The folder of this running process and the one with a foreign name stay.
  expect(names.filter((name) => fs.existsSync(path.join(home, name)))).toEqual(names.slice(2))
})

test('a folder without git gets a repository only when the user wants that, and never the home folder', async () => {
  mode = 'all-projects'
  write('a.txt', 'a')
  expect(await takeTurn(() => write('a.txt', 'b'))).toHaveLength(2)
  // The home folder now lies inside the project, so a repository made at `root` would take it in.
  vi.stubEnv('HOME', path.join(root, 'below'))
  fs.rmSync(path.join(root, '.git'), { recursive: true })
  fs.mkdirSync(path.join(root, 'below'))
  await createCoordinator().onTurnStart(session, { clientId: 'message', text: '' })
  expect(fs.existsSync(path.join(root, '.git'))).toBe(false)
})

test('what a savepoint says of itself is read back, whatever stands before it', () => {
  const message = 'Two\nlines\n\nOther: x\ntovra-sessionId: old\ntovra-kind: rollback\n'
  // The `Marnu-` lines win over the `tovra-` ones before them. `reverts` runs on over a folded
  // line and drops the blank entry: `a, ,` and ` b` give `a` and `b`.
  expect(
    parseSnapshotCommit(`${message}Marnu-sessionId: new\nMarnu-kind: rollback\nMarnu-reverts: a, ,\n b`),
  ).toMatchObject({ label: 'Two\nlines', sessionId: 'new', source: 'marnu', reverts: ['a', 'b'] })
  // Without a `Marnu-sessionId` the newer block does not count, and the `tovra-` lines are read
  // instead.
  expect(parseSnapshotCommit(`${message}Marnu-kind: rollback`)).toMatchObject({
    sessionId: 'old',
    source: 'legacy-tovra',
  })
})

// Undefined means that the path may be kept. Examples, public keys and source files pass although
// their names resemble secrets, and `Credentials.YAML` shows that case makes no difference.
test.each([
  ['.env', 'env-file'],
  ['.env.example', undefined],
  ['a/.git/config', 'git-internal-path'],
  ['a/.git', undefined],
  ['secrets/a.txt', 'secret-directory'],
  ['Credentials.YAML', 'secret-config-path'],
  ['home/.ssh/config', 'sensitive-directory'],
  ['id_ed25519', 'private-key-path'],
  ['id_ed25519.pub', undefined],
  ['server.pem', 'sensitive-extension'],
  ['src/PrivateKeyForm.tsx', undefined],
  ['src/secrets.ts', undefined],
])('%s is %s', (file, expected) => expect(detectSensitivePath(file)).toBe(expected))

test('small texts are read as they are meant', () => {
  expect(sanitizeLabel('\n 「“修复登录。”」 \nmore')).toBe('修复登录')
  expect(sanitizeLabel('。。')).toBe('')
  // A rename takes two fields, the new name first. The last record is cut off before its old name
  // and is read without one.
  expect(parseStatusPorcelainZ('R  new\0old\0?? x\0R  last\0')).toEqual([
    { code: 'R ', path: 'new', oldPath: 'old' },
    { code: '??', path: 'x' },
    { code: 'R ', path: 'last' },
  ])
  const modes = [
    { autoSnapshotEnabled: true },
    { mode: 'all-projects', autoSnapshotEnabled: false },
    { mode: 'x' },
    null,
  ]
  expect(modes.map((one) => normalizeGitSafetySettings(one).mode)).toEqual([
    'all-projects',
    'all-projects',
    'existing-git',
    'existing-git',
  ])
})

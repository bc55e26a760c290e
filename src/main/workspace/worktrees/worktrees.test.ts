/*
 * Drives a worktree manager through the life of a session's folder, on a repository made afresh
 * for each test, and judges it by the files on disk, by git's answers and by the manager's own
 * records. The tests play the rest of the app through shared variables: `folders` says where
 * sessions work, `putAway` which are archived, and `time` is the manager's clock. Most cases
 * create a worktree, note its state, put it away or hand it over, and compare afterwards. A
 * restart is `manager.stop()` followed by `start()`, which reads the same data folder again.
 */
import fs from 'node:fs'
import fsPromises from 'node:fs/promises'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { repositoryPrograms } from '../git'
import { prepareHandOff } from './handOff'
import type { WorktreeManager } from './manager'
import { git, makeRepository, startManager, stateOf, write } from './worktrees.testing'

/**
 * These mocks live as long as the module, so their calls pile up until `afterEach` clears them.
 * Tests that look at `log.warn` or at the exact list of notices depend on that.
 */
const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }
const onNotice = vi.fn()
let home: string
let repo: string
let manager: WorktreeManager
/**
 * The manager reads this through a closure, so assigning to it moves the clock at once, without
 * waiting and without a new manager.
 */
let time: number
/** Where each session works, and which of them are put away. */
let folders: Map<string, string>
let putAway: Set<string>
/**
 * Session ids that count as belonging to another data owner. The test on leftover worktrees
 * creates one for `foreign` and expects it to survive.
 */
const ofOthers = new Set(['foreign'])

// The filters and hooks of these repositories are the user's own.
repositoryPrograms.set(async () => true)

// The order matters: the environment has to be set before git first runs, and the map and set have
// to be new before `start` hands them to the manager.
beforeEach(async () => {
  // The real path is needed because git reports resolved paths. Where the temporary folder is
  // reached through a link, comparisons with `worktree` or `repo` would otherwise fail.
  home = fs.realpathSync(makeTestDir())
  // With its own HOME and without the system's configuration, git does not pick up settings of the
  // machine that runs the tests. TMPDIR brings temporary files, such as the snapshot's copy of the
  // index, into the folder that `afterEach` deletes.
  vi.stubEnv('HOME', home)
  vi.stubEnv('TMPDIR', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  repo = makeRepository(home)
  time = Date.now()
  folders = new Map()
  putAway = new Set()
  manager = await start()
})

afterEach(async () => {
  // The manager stops first, so that it isn't still at work in folders that are about to be
  // deleted.
  await manager.stop()
  vi.unstubAllEnvs()
  vi.clearAllMocks()
  fs.rmSync(home, { recursive: true, force: true })
})

/**
 * Takes `folders` and `putAway` as they are at the call, so a second manager in the same test sees
 * the same sessions. The data folder is the same too, which is how records outlive a restart.
 */
const start = () => startManager(path.join(home, 'data'), { folders, putAway, ofOthers }, log, () => time, { onNotice })

/** A session in a fresh worktree. */
async function create(sessionId = 's1', name = 'fix it') {
  // The path is known only once the worktree exists, so the session gets its entry in `folders`
  // afterwards, and before `prepareSession` asks about it. Tests that want a worktree without a
  // session call `manager.create` directly.
  const worktree = await manager.create({ sessionId, baseRepo: repo, name, sourceBranch: 'main' }, undefined)
  folders.set(sessionId, worktree.path)
  await manager.prepareSession(sessionId)
  return worktree.path
}

/** Archives the session and waits until its worktree is put away, or kept. */
async function archive(sessionId = 's1') {
  // The session has to count as archived before the request, or its worktree would still be in
  // use. The clock then jumps two minutes (120,000 ms), so that `recycleNow` finds the request old
  // enough. The first record is returned, which suits tests with a single worktree.
  putAway.add(sessionId)
  await manager.requestRecycle(sessionId)
  time += 120_000
  await manager.recycleNow()
  return (await manager.listRecords())[0]
}

function unarchive(sessionId = 's1') {
  putAway.delete(sessionId)
  return manager.prepareSession(sessionId)
}

// Two ways for local files to come along are covered: `.claude/settings.local.json` without being
// asked for, and `.env` because `.worktreeinclude` names it. `ignored/big` is named nowhere, so
// the folder listing must lack it.
test('a new worktree has a branch of its own and the local files of the project', async () => {
  write(repo, '.claude/settings.local.json', '{}')
  write(repo, '.worktreeinclude', '.env\n')
  write(repo, '.env', 'KEY=1')
  write(repo, 'ignored/big', 'stays')
  const worktree = await create('s1', ' fix it! ')
  // The name loses its outer spaces and its exclamation mark, and the inner space becomes a
  // hyphen: ` fix it! ` gives `fix-it`. The second session asks for `fix it`, finds that taken and
  // gets `fix-it-2`.
  expect(path.basename(worktree)).toBe('fix-it')
  expect(stateOf(worktree)).toMatchObject({ branch: 'marnu/fix-it\n', head: git(repo, 'rev-parse', 'main') })
  const expected = ['.claude', '.env', '.git', '.gitignore', 'a.txt', 'b.txt', 'packages']
  expect(fs.readdirSync(worktree).sort()).toEqual(expected)
  // The worktrees lie inside the project's folder, so without an exclusion git would report them
  // there as untracked.
  expect(git(repo, 'status', '--porcelain')).not.toContain('.marnu-worktrees')
  expect(path.basename(await create('s2'))).toBe('fix-it-2')
})

test('a hook that fails keeps nobody from a worktree, nor from the main folder', async () => {
  const hook = path.join(repo, '.git/hooks/post-checkout')
  // The hook appends its arguments to a file and then fails. Git passes on the exit code of a
  // post-checkout hook, so a manager that trusted the code alone would take a finished checkout
  // for a failed one.
  fs.writeFileSync(hook, '#!/bin/sh\necho "$@" >> prepared\nexit 1\n', { mode: 0o755 })
  const worktree = await create()
  // Git gives the hook the old commit, the new commit and a 1 for a branch checkout. A new
  // worktree has no old commit, hence the forty zeros. The exact comparison also shows that the
  // hook ran once, since a second run would add a line.
  expect(fs.readFileSync(path.join(worktree, 'prepared'), 'utf8')).toBe(
    `${'0'.repeat(40)} ${git(repo, 'rev-parse', 'main').trim()} 1\n`,
  )
  expect(await manager.handOver('s1')).toMatchObject({ workingDir: repo })
})

// On the branch, `.claude` is a link to the home folder, while in the main folder it is a real
// folder with a local file. Copying `.claude/stolen` by its path would follow the link and create
// `stolen` in the home folder.
test('local files never leave the worktree through a link that its branch has', async () => {
  git(repo, 'checkout', '-qb', 'evil')
  fs.symlinkSync(home, path.join(repo, '.claude'))
  git(repo, 'add', '.')
  git(repo, 'commit', '-qm', 'link')
  git(repo, 'checkout', '-q', 'main')
  write(repo, '.claude/stolen', 'secret')
  await manager.create({ sessionId: 's1', baseRepo: repo, name: 'x', sourceBranch: 'evil' }, undefined)
  expect(fs.existsSync(path.join(home, 'stolen'))).toBe(false)
})

// The first branch name looks like an option of git and must be refused as a branch. The second
// row has a good branch, but a name made of nothing but steps upwards.
test.each([
  ['--upload-pack=x', 'x', { kind: 'unknown-branch' }],
  ['main', '../..', { kind: 'invalid-name' }],
])('nothing is made from the branch %s under the name %s', async (sourceBranch, name, failure) => {
  const request = { sessionId: 's1', baseRepo: repo, name, sourceBranch }
  await expect(manager.create(request, undefined)).rejects.toMatchObject(failure)
  // A refusal must come before anything is made, so no branch may be left over from the attempt.
  expect(git(repo, 'branch')).toBe('* main\n')
})

// The three worktrees are asked for at the same time and none gets an entry in `folders`, so to
// the manager their sessions never appeared. After the restart `idle` goes together with its
// branch, `used` stays for its file and `foreign` for its other owner.
test('a worktree whose session never came to be goes, unless somebody has worked in it or another owner has it', async () => {
  const request = { baseRepo: repo, sourceBranch: 'main' }
  const [idle, used, foreign] = await Promise.all(
    ['idle', 'used', 'foreign'].map((name) => manager.create({ ...request, sessionId: name, name }, undefined)),
  )
  // Git ignores `.env`, so its status would show nothing here. The worktree must still count as
  // one that somebody has worked in.
  write(used?.path ?? '', '.env', 'SECRET=1')
  time = Date.now() + 1000
  await manager.stop()
  manager = await start()
  expect([idle, used, foreign].map((worktree) => fs.existsSync(worktree?.path ?? ''))).toEqual([false, true, true])
  expect(git(repo, 'branch', '--format=%(refname:short)')).toBe('main\nmarnu/foreign\nmarnu/used\n')
  expect(await manager.discardPrecreated('used')).toBe('preserved')

  // The app can run for weeks.
  const late = await manager.create({ ...request, sessionId: 'late', name: 'late' }, undefined)
  // Counts the hours from now, not from the last call, and asks the running manager to clean up
  // without a restart. The two calls lie on both sides of a day: at 23 hours the folder is still
  // there, at 25 it is gone.
  const isThereAfter = async (hours: number) => {
    time = Date.now() + hours * 3_600_000
    await manager.takeBackLeft()
    return fs.existsSync(late.path)
  }
  expect([await isThereAfter(23), await isThereAfter(25)]).toEqual([true, false])
})

describe('the worktree of an archived session comes back', () => {
  test('with staged, changed, deleted, untracked and ignored files', async () => {
    const worktree = await create()
    write(worktree, 'a.txt', 'committed')
    git(worktree, 'commit', '-qam', 'work')
    write(worktree, 'a.txt', 'staged')
    git(worktree, 'add', 'a.txt')
    // The file now has three versions: committed, staged and in the folder. The mixed line ending
    // would show whether a conversion by git got into the way back.
    write(worktree, 'a.txt', 'neither\r\nstaged')
    fs.rmSync(path.join(worktree, 'b.txt'))
    write(worktree, 'new "file"\n.txt', 'untracked')
    write(worktree, '.env', 'SECRET=1')
    write(worktree, 'ignored/deep/er', 'build')
    // The byte 0xe9 at the end of the name is not valid UTF-8, so the path has to be a Buffer.
    // Code that turns names into strings would lose this file.
    fs.writeFileSync(Buffer.concat([Buffer.from(`${worktree}/caf`), Buffer.from([0xe9])]), 'no text')
    // The link leads out of the worktree. It has to come back as a link, not as a copy of what it
    // points to.
    fs.symlinkSync('/etc/hostname', path.join(worktree, 'out'))
    const before = stateOf(worktree)

    expect(await archive()).toMatchObject({ phase: 'removed' })
    expect(fs.existsSync(worktree)).toBe(false)
    expect(git(repo, 'worktree', 'list')).not.toContain('fix-it')
    // Prunes what no ref reaches. What was staged or changed survives this only because the
    // snapshot's commit hangs on a ref of the app.
    git(repo, 'gc', '--prune=now', '--quiet')

    expect(await unarchive()).toBe('restored')
    expect(stateOf(worktree)).toEqual(before)
    expect(git(repo, 'worktree', 'list')).toContain(worktree)
    // And once more.
    expect(await archive()).toMatchObject({ phase: 'removed' })
    expect(await unarchive()).toBe('restored')
    expect(stateOf(worktree)).toEqual(before)
  })

  test('with what git leaves out of the files that it takes', async () => {
    // The clean filter drops lines with `output` on the way into git. For `book.ipynb` git
    // therefore stores `cell` alone, while the folder holds a second line that no tree of git
    // contains.
    git(repo, 'config', 'filter.strip.clean', 'sed /output/d')
    write(repo, '.gitattributes', '*.ipynb filter=strip\n*.txt text\n*.bat eol=crlf\n')
    write(repo, 'run.bat', 'run\r\n')
    write(repo, 'lines.txt', 'one\n')
    write(repo, 'book.ipynb', 'cell\n')
    git(repo, 'add', '.')
    git(repo, 'commit', '-qm', 'filters')
    const worktree = await create()
    write(worktree, 'run.bat', 'run\n')
    write(worktree, 'lines.txt', 'one\r\n')
    write(worktree, 'book.ipynb', 'cell\noutput of an hour\n')
    git(worktree, 'add', '.')
    const before = stateOf(worktree)
    // Git sees no change at all, although three files differ from what a checkout would write:
    // `run.bat` lacks its CRLF, `lines.txt` has one too many, and the notebook has its output. The
    // restore can't rely on git's status to find them.
    expect(before.status).toBe('')
    await archive()
    // As if the files lay on a server that can't be reached.
    git(repo, 'config', 'filter.strip.smudge', 'false')
    git(repo, 'config', 'filter.strip.required', 'true')
    await unarchive()
    expect(stateOf(worktree)).toEqual(before)
  })

  test('without a branch, with the commits that only it remembered', async () => {
    const worktree = await create()
    git(worktree, 'checkout', '-q', '--detach')
    // After the reset below, this commit is named by nothing but the worktree's own reflog, which
    // goes with the worktree. `findRememberedCommits` reads it there and makes it a parent of the
    // snapshot's commit.
    git(worktree, 'commit', '-q', '--allow-empty', '-m', 'thrown away')
    const lost = git(worktree, 'rev-parse', 'HEAD').trim()
    git(worktree, 'reset', '-q', '--hard', 'main')
    const before = stateOf(worktree)
    await archive()
    // Without the snapshot's ref, expiring the reflogs and pruning would delete the commit for
    // good, and `cat-file` would fail.
    git(repo, 'reflog', 'expire', '--expire=now', '--all')
    git(repo, 'gc', '--prune=now', '--quiet')
    expect(git(repo, 'cat-file', '-t', lost)).toBe('commit\n')
    await unarchive()
    expect(stateOf(worktree)).toEqual(before)
  })

  test('with its submodules and their commits', async () => {
    const module = path.join(home, 'module')
    fs.mkdirSync(module)
    git(module, 'init', '-q')
    git(module, 'commit', '-q', '--allow-empty', '-m', 'module')
    git(repo, 'submodule', '--quiet', 'add', module, 'sub')
    git(repo, 'commit', '-qm', 'submodule')
    const worktree = await create()
    git(worktree, 'submodule', '--quiet', 'update', '--init')
    const sub = path.join(worktree, 'sub')
    // This commit exists in the submodule's repository of this worktree and nowhere else, so
    // updating the submodule from its source could not bring it back.
    git(sub, 'commit', '-q', '--allow-empty', '-m', 'only here')
    write(sub, 'file', 'untracked')
    const before = [stateOf(worktree), git(sub, 'log', '--format=%s'), git(sub, 'status', '--porcelain')]
    expect(await archive()).toMatchObject({ phase: 'removed' })
    await unarchive()
    expect([stateOf(worktree), git(sub, 'log', '--format=%s'), git(sub, 'status', '--porcelain')]).toEqual(before)
  })

  test('on a new branch when its own has moved on', async () => {
    const worktree = await create()
    git(worktree, 'commit', '-q', '--allow-empty', '-m', 'work')
    write(worktree, 'a.txt', 'mine')
    await archive()
    // The branch gets a commit that the worktree never had, and it is now checked out in the main
    // folder, where git doesn't let a second worktree take it. The session keeps its commit and
    // gets a new branch with the next free number.
    git(repo, 'checkout', '-q', 'marnu/fix-it')
    git(repo, 'commit', '-q', '--allow-empty', '-m', 'later')
    await unarchive()
    expect(git(worktree, 'branch', '--show-current')).toBe('marnu/fix-it-2\n')
    expect(git(worktree, 'status', '--porcelain')).toBe(' M a.txt\n')
  })

  test('on a new branch without a commit', async () => {
    const worktree = await create()
    // HEAD now names a branch that has no commit, the case in which the snapshot's `head` is null
    // while `headRef` is set. Taking `b.txt` out of the index makes what is staged differ from
    // what lies in the folder.
    git(worktree, 'checkout', '-q', '--orphan', 'pages')
    git(worktree, 'rm', '-q', '--cached', 'b.txt')
    write(worktree, 'a.txt', 'changed')
    const before = git(worktree, 'status', '--porcelain')
    const [{ id } = { id: '' }] = await manager.list()
    expect((await manager.readLoss(id)).files).toContain('a.txt')
    expect(await archive()).toMatchObject({ phase: 'removed' })
    expect(await unarchive()).toBe('restored')
    expect([git(worktree, 'status', '--porcelain'), git(worktree, 'branch', '--show-current')]).toEqual([
      before,
      'pages\n',
    ])
  })

  // In both cases programs write into the place of the missing folder before the session returns,
  // and what they wrote last wins over what was saved.
  test.each(['put away', 'deleted by hand'])('with what programs have written there since it was %s', async (how) => {
    const worktree = await create()
    write(worktree, 'a.txt', 'staged')
    git(worktree, 'add', '.')
    fs.symlinkSync(home, path.join(worktree, 'link'))
    if (how === 'put away') await archive()
    else fs.rmSync(worktree, { recursive: true })
    write(worktree, 'a.txt', 'saved by an editor')
    write(worktree, 'dist/a.js', 'built')
    // The saved worktree has a link at this place, now there is a real folder. Putting the file
    // back through the restored link would drop it into the home folder, so it is left out and
    // named in a warning.
    if (how === 'put away') write(worktree, 'link/stray', 'not in the home folder')
    expect(await unarchive()).toBe('restored')
    expect(fs.readFileSync(path.join(worktree, 'a.txt'), 'utf8')).toBe('saved by an editor')
    // The first M stands for the staged text, the second for the editor's later one. The pattern
    // is open at its end because the untracked link may follow when the worktree was put away.
    expect(git(worktree, 'status', '--porcelain')).toMatch(/^MM a\.txt\n\?\? dist\/\n/)
    expect(fs.existsSync(path.join(home, 'stray'))).toBe(false)
    expect(log.warn.mock.calls.some(([, { files } = { files: [] }]) => files?.includes('link/stray'))).toBe(
      how === 'put away',
    )
    expect(git(repo, 'status', '--porcelain')).toBe('')
  })

  test('also while some of its old files, say of a container, can not be deleted', async () => {
    const worktree = await create()
    write(worktree, 'new.txt', 'new')
    // The real function is kept before the spy replaces it, or the mock would call itself without
    // end.
    const rm = fsPromises.rm
    const refusing = vi.spyOn(fsPromises, 'rm').mockImplementation((file, options) => {
      const isForeign = String(file).includes('.removing')
      return isForeign ? Promise.reject(Object.assign(new Error('no'), { code: 'EACCES' })) : rm(file, options)
    })
    // The second round meets the leftovers that could not be deleted in the first, so their names
    // must not collide.
    for (const _ of [1, 2]) {
      expect(await archive()).toMatchObject({ phase: 'removed' })
      expect(await unarchive()).toBe('restored')
    }
    expect(fs.readFileSync(path.join(worktree, 'new.txt'), 'utf8')).toBe('new')
    refusing.mockRestore()
    // With deleting possible again, the next start clears away what was left.
    await manager.stop()
    manager = await start()
    expect(fs.existsSync(path.join(repo, '.marnu-worktrees/.removing'))).toBe(false)
  })

  test('from its branch and what was staged when the user has deleted the folder', async () => {
    const worktree = await create()
    write(worktree, 'a.txt', 'staged')
    git(worktree, 'add', '.')
    // Nobody archived the session, so there is no snapshot. The branch gives the commit, and git's
    // own notes on the worktree still hold the index with the staged file.
    fs.rmSync(worktree, { recursive: true })
    expect(await manager.prepareSession('s1')).toBe('restored')
    expect(git(worktree, 'diff', '--cached', '--stat')).toContain('a.txt')
    // The list is compared as a whole: one notice for the rebuilt folder, and none from the
    // ordinary `prepareSession` in `create`.
    expect(onNotice.mock.calls).toEqual([['worktreeRebuilt', worktree]])
  })
})

test.each([
  ['its user says so', (worktree: string) => write(worktree, '.worktree-keep', ''), 'keep-sentinel'],
  [
    'another session works in it',
    (worktree: string) => void folders.set('s2', path.join(worktree, 'packages')),
    'in-use',
  ],
  [
    'a merge waits for its user',
    (worktree: string) => {
      // Both sides need a commit of their own, or there would be nothing to merge. `--no-commit`
      // then stops before the end and leaves `MERGE_HEAD`, one of the files that `isInOperation`
      // looks for.
      git(worktree, 'commit', '-q', '--allow-empty', '-m', 'ours')
      git(repo, 'commit', '-q', '--allow-empty', '-m', 'theirs')
      git(worktree, 'merge', '-q', '--no-commit', '--no-ff', 'main')
    },
    'git-operation',
  ],
])('a worktree stays when %s', async (_when, prepare, reason) => {
  const worktree = await create()
  prepare(worktree)
  // The request is not dropped: the record stays in the phase `requested` and tells why the
  // worktree was kept.
  expect(await archive()).toMatchObject({ phase: 'requested', reason })
  expect(fs.existsSync(worktree)).toBe(true)
})

test('a registry that cannot be read stops every change and stays as it is', async () => {
  const worktree = await create()
  const file = path.join(home, 'data/registry.json')
  // The JSON breaks off in the middle, as after an interrupted write. Treating it as empty and
  // saving again would wipe out the record of every worktree, so changes must throw.
  // `prepareSession` still answers `ready`, since the folder is in its place.
  fs.writeFileSync(file, '{"version":1,"worktrees":[{"ses')
  await expect(create('s2')).rejects.toThrow('cannot be read')
  await expect(manager.requestRecycle('s1')).rejects.toThrow('cannot be read')
  expect(await manager.prepareSession('s1')).toBe('ready')
  expect(fs.readFileSync(file, 'utf8')).toBe('{"version":1,"worktrees":[{"ses')
  expect(fs.existsSync(worktree)).toBe(true)
})

test('another session goes on from the branch of a worktree, or from its commit', async () => {
  const worktree = await create()
  git(worktree, 'commit', '-q', '--allow-empty', '-m', 'work')
  const headOf = async () => {
    // Asks from a subfolder, so the answer has to point to the same subfolder of the new worktree.
    const answer = await prepareHandOff(manager, path.join(worktree, 'packages'))
    if (!answer.ok) return expect.unreachable(answer.message)
    expect(answer.workingDir).toMatch(/packages$/)
    return git(answer.workingDir, 'log', '--format=%s', '-1')
  }
  expect(await headOf()).toBe('work\n')
  // Without a branch the commit itself has to be the starting point. Going on from the worktree's
  // former branch would give `work` again.
  git(worktree, 'checkout', '-q', '--detach')
  git(worktree, 'commit', '-q', '--allow-empty', '-m', 'without a branch')
  expect(await headOf()).toBe('without a branch\n')
  expect(await prepareHandOff(manager, home)).toMatchObject({ ok: false })
})

describe('a session goes on in the main folder', () => {
  test('with all that was not committed', async () => {
    const worktree = await create()
    write(worktree, 'a.txt', 'staged')
    git(worktree, 'add', 'a.txt')
    write(worktree, 'a.txt', 'changed')
    fs.rmSync(path.join(worktree, 'b.txt'))
    write(worktree, 'deep/new.txt', 'new')
    const { status, staged, branch } = stateOf(worktree)
    // The session works in a subfolder, and the handover must carry that part of the path over to
    // the main folder instead of ending at its root.
    folders.set('s1', path.join(worktree, 'packages/c'))
    write(worktree, '.env', 'ignored')
    expect(await manager.handOver('s1')).toEqual({ workingDir: path.join(repo, 'packages/c'), leftBehind: [] })
    expect(fs.readFileSync(path.join(repo, '.env'), 'utf8')).toBe('ignored')
    expect({ status: git(repo, 'status', '--porcelain'), staged: git(repo, 'diff', '--cached'), branch }).toEqual({
      status,
      staged,
      branch: git(repo, 'branch', '--show-current'),
    })
    // Everything has arrived in the main folder, so the worktree can go without the session being
    // archived. The status is compared again to show that its removal takes nothing from there.
    time += 120_000
    await manager.recycleNow()
    expect(fs.existsSync(worktree)).toBe(false)
    expect(git(repo, 'status', '--porcelain')).toBe(status)
  })

  test('and its worktree stays while it holds ignored files of which the main folder has others', async () => {
    const worktree = await create()
    write(worktree, '.env', 'of the session')
    write(repo, '.env', 'of the user')
    write(worktree, 'ignored/result', 'an hour of work')
    // An ignored file goes over where the main folder has none, as with `ignored/result`. `.env`
    // exists there with other content, so neither version is overwritten and the name is reported.
    expect(await manager.handOver('s1')).toEqual({ workingDir: repo, leftBehind: ['.env'] })
    expect(fs.readFileSync(path.join(repo, '.env'), 'utf8')).toBe('of the user')
    expect(fs.readFileSync(path.join(repo, 'ignored/result'), 'utf8')).toBe('an hour of work')
    time += 120_000
    await manager.recycleNow()
    expect(fs.readFileSync(path.join(worktree, '.env'), 'utf8')).toBe('of the session')
    // Archiving the session is what lets the worktree go at last, even with the file that was left
    // behind.
    await archive()
    expect(fs.existsSync(worktree)).toBe(false)
  })

  test('and repositories within, with work of their own, stay where they are', async () => {
    const module = path.join(home, 'module')
    fs.mkdirSync(module)
    git(module, 'init', '-q')
    git(module, 'commit', '-q', '--allow-empty', '-m', 'module')
    for (const name of ['used', 'idle']) git(repo, 'submodule', '--quiet', 'add', module, name)
    git(repo, 'commit', '-qm', 'submodules')
    const worktree = await create()
    git(worktree, 'submodule', '--quiet', 'update', '--init')
    git(path.join(worktree, 'used'), 'commit', '-q', '--allow-empty', '-m', 'only here')
    git(worktree, 'init', '-q', 'nested')
    git(path.join(worktree, 'nested'), 'commit', '-q', '--allow-empty', '-m', 'only here')
    // `idle` has nothing that its source lacks and is not named. The submodule `used` and the
    // separate repository `nested/` each have a commit that exists nowhere else.
    expect(await manager.handOver('s1')).toEqual({ workingDir: repo, leftBehind: ['used', 'nested/'] })
  })

  test('with what git leaves out of the files that it takes', async () => {
    git(repo, 'config', 'filter.strip.clean', 'sed /output/d')
    write(repo, '.gitattributes', '*.ipynb filter=strip\n')
    write(repo, 'same.ipynb', 'cell\n')
    git(repo, 'add', '.')
    git(repo, 'commit', '-qm', 'filters')
    const worktree = await create()
    write(worktree, 'new.ipynb', 'cell\noutput of an hour\n')
    git(worktree, 'add', '.')
    git(worktree, 'commit', '-qm', 'work')
    write(worktree, 'same.ipynb', 'cell\noutput of an hour\n')
    // Git considers `same.ipynb` unchanged, since the filter removes its second line, yet the main
    // folder has a version without it, so it is reported. `new.ipynb` has no counterpart there and
    // arrives with its output, which a checkout alone would not have written.
    expect(await manager.handOver('s1')).toEqual({ workingDir: repo, leftBehind: ['same.ipynb'] })
    expect(fs.readFileSync(path.join(repo, 'new.ipynb'), 'utf8')).toContain('output')
    expect(git(repo, 'status', '--porcelain')).toBe('')
  })

  // Git overwrites ignored files without asking when a checkout brings a tracked file of the same
  // name. The handover therefore has to look for them itself, and it refuses even when both
  // contents are the same, as in the second row.
  test.each([
    ['committed', 'of the session'],
    ['committed', 'of the user'],
    ['staged', 'of the session'],
  ])('unless its branch has %s a file %s that is ignored there', async (how, content) => {
    const worktree = await create()
    write(worktree, '.env', content)
    git(worktree, 'add', '--force', '.env')
    if (how === 'committed') git(worktree, 'commit', '-qm', 'secrets')
    write(repo, '.env', 'of the user')
    await expect(manager.handOver('s1')).rejects.toMatchObject({ reason: 'files-in-the-way' })
    expect(fs.readFileSync(path.join(repo, '.env'), 'utf8')).toBe('of the user')
    expect(git(repo, 'branch', '--show-current')).toBe('main\n')
  })

  // The obstacles pile up step by step. `new.txt` is still in the way when `a.txt` changes, yet
  // the reason becomes `changes`, so that is looked at first. After the three refusals neither the
  // session's folder nor the main folder's branch has moved.
  test('or stays where it is when something is in the way there', async () => {
    const worktree = await create()
    folders.set('fork', worktree)
    await expect(manager.handOver('s1')).rejects.toMatchObject({ reason: 'shared' })
    folders.delete('fork')
    write(worktree, 'new.txt', 'mine')
    write(repo, 'new.txt', 'yours')
    await expect(manager.handOver('s1')).rejects.toMatchObject({ reason: 'files-in-the-way' })
    write(repo, 'a.txt', 'yours')
    await expect(manager.handOver('s1')).rejects.toMatchObject({ reason: 'changes' })
    expect([folders.get('s1'), git(repo, 'branch', '--show-current')]).toEqual([worktree, 'main\n'])
  })
})

describe('the user looks after the worktrees', () => {
  // Fails when there is more than one worktree, so an entry left behind by a restore or a restart
  // doesn't go unnoticed.
  const only = async () => {
    const [worktree, ...others] = await manager.list()
    expect(others).toEqual([])
    if (!worktree) throw new Error('there is no worktree')
    return worktree
  }

  test('one that no session works in is put away at once, and comes back', async () => {
    const folder = await create()
    write(folder, 'new.txt', 'new')
    const { id, ...worktree } = await only()
    expect(worktree).toMatchObject({ state: 'in-place', branch: 'marnu/fix-it', sessions: [{ id: 's1' }] })
    expect(await manager.measure(id)).toBeGreaterThan(0)
    // The user's wish doesn't override a session that still works there. Once `s1` is archived the
    // same call succeeds, and without moving the clock, unlike a request made through `archive`.
    await expect(manager.putAway(id)).rejects.toThrow('in-use')
    putAway.add('s1')
    await manager.putAway(id)
    await manager.recycleNow()
    expect([await only(), fs.existsSync(folder)]).toMatchObject([{ state: 'saved' }, false])
    expect(await manager.measure(id)).toBeGreaterThan(0)
    expect(await manager.restore(id)).toBe('restored')
    expect(fs.readFileSync(path.join(folder, 'new.txt'), 'utf8')).toBe('new')
    // It stays for as long as its session doesn't come back and go again.
    const restart = async () => {
      await manager.stop()
      manager = await start()
      time += 120_000
      await manager.recycleNow()
      return fs.existsSync(folder)
    }
    // The session is still archived, but the user fetched the folder back himself, so neither the
    // restart nor the passing of time may put it away again.
    expect(await restart()).toBe(true)
    await unarchive()
    // No `requestRecycle` follows, so the next start has to find out by itself that the session
    // was archived.
    putAway.add('s1') // and the app ended before anybody heard of it
    expect([await restart(), (await only()).state]).toEqual([false, 'saved'])
  })

  test.each(['in its place', 'saved'])('one %s is deleted with what was named, and its branch stays', async (how) => {
    const folder = await create()
    write(folder, 'mine.txt', 'mine')
    git(folder, 'add', '.')
    git(folder, 'commit', '-qm', 'mine')
    write(folder, 'a.txt', 'changed')
    if (how === 'saved') await archive()
    // Needed for the row in which the worktree is still in its place: with an active session it
    // would be in use.
    putAway.add('s1')
    const { id } = await only()
    const seen = await manager.readLoss(id)
    // `mine.txt` is committed on a branch that stays, so it is no loss and the count is 0. The
    // uncommitted change to `a.txt` is what would go.
    expect(seen).toMatchObject({ files: ['a.txt'], commitCount: 0, hasUnlisted: how === 'saved' })
    if (how !== 'saved') {
      write(folder, '.env', 'KEY=1')
      // The version stands for what the user was shown. A file has appeared since, so nothing is
      // deleted until the loss has been read anew, this time with `.env` in it.
      expect(await manager.deleteForGood(id, seen.version)).toBe('stale')
      expect((await manager.readLoss(id)).files).toEqual(['.env', 'a.txt'])
    }
    expect(await manager.deleteForGood(id, (await manager.readLoss(id)).version)).toBe('deleted')
    expect([await manager.list(), fs.existsSync(folder)]).toEqual([[], false])
    if (how === 'saved') expect(fs.readdirSync(path.join(home, 'data/put-away'))).toEqual([])
    // The session can come back and finds what was committed.
    expect(await unarchive()).toBe('restored')
    // The branch brings back `mine.txt`, and the empty status shows that the change to `a.txt`
    // went for good.
    expect([git(folder, 'log', '-1', '--format=%s'), git(folder, 'status', '--porcelain')]).toEqual(['mine\n', ''])
  })

  test('what was saved of a project that is gone can still be deleted', async () => {
    await create()
    await archive()
    // With the repository gone, git can't be asked about anything. Reading the loss and deleting
    // must get by with the app's own data folder, and leave no saved files there.
    fs.rmSync(repo, { recursive: true })
    const { id } = await only()
    expect(await manager.deleteForGood(id, (await manager.readLoss(id)).version)).toBe('deleted')
    expect([await manager.list(), fs.readdirSync(path.join(home, 'data/put-away'))]).toEqual([[], []])
  })
})

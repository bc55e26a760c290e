/*
 * Plays whole turns against real folders, most of them git repositories, and checks what
 * `TurnCapture` makes of them. `takeTurn` starts a turn with savepoints, lets the test run tools
 * and write files, ends the turn, and takes the resulting patch out of the present files in
 * memory. The tests compare the texts this gives, the reasons why a list may lack something, and
 * the files that the user may have changed. `home` and `folder` are shared by the helpers and set
 * anew for each test, and a test that needs a repository has to commit before its turn begins.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { parseGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { OwnerWork } from '../../foundation/ownerWork'
import { makeTestDir } from '../../foundation/testProcesses'
import { createSavepoints, detectSensitivePath } from '../../workspace/savepoints'
import { silentLogger } from '../records.testing'
import { applyHunks } from './applyHunks'
import { TurnCapture } from './turnCapture'

let home: string
let folder: string

beforeEach(() => {
  home = fs.realpathSync(makeTestDir())
  // With an empty home and no system configuration, the git settings of the machine, such as hooks
  // or signing, can't change the outcome.
  vi.stubEnv('HOME', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  folder = path.join(home, 'project')
  for (const name of ['src/a.ts', 'src/b.ts', 'old.ts', 'mine.txt', 'server.pem']) write(name, 'one\ntwo\n')
})
afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

const at = (name: string) => path.join(folder, name)
function write(name: string, content: string): void {
  fs.mkdirSync(path.dirname(at(name)), { recursive: true })
  fs.writeFileSync(at(name), content)
}
/**
 * A missing file reads as empty, so the hunks of a deleted file can be applied backwards to
 * nothing and give its old text.
 */
const read = (name: string) => (fs.existsSync(at(name)) ? fs.readFileSync(at(name), 'utf8') : '')

function commitAll(): void {
  // The name and address go along with each call, because the empty home has none and a commit
  // would fail.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: folder })
  git('init', '-q')
  git('add', '--all')
  git('commit', '-qm', 'one')
}

/** What a turn has changed: each file with the text that "Take back" gives it. */
async function takeTurn(
  work: (
    run: (name: string, input: object, effect: () => void) => Promise<void>,
    capture: TurnCapture,
  ) => Promise<void>,
  agentKind: AgentKind = 'claude-code',
) {
  const savepoints = createSavepoints({
    userDataDir: home,
    router: { serve: () => () => {} },
    findWorkingDir: async () => folder,
    turnStartLimitMs: 30_000,
    logger: silentLogger,
  })
  // This has to be awaited before the work begins, or the first change could already be part of
  // the kept state.
  await savepoints.onTurnStart('session', { clientId: 'message', text: '' })
  const start = { sessionId: 'session', anchorClientId: 'message', agentKind, cwd: folder, owner: {} as OwnerWork }
  const capture = new TurnCapture(start, detectSensitivePath, ({ sessionId, anchorClientId }) =>
    savepoints.readTurnFiles(sessionId, anchorClientId),
  )
  // Tools are numbered from '1'. A test that allows a tool by its id relies on this.
  let calls = 0
  await work(async (toolName, input, effect) => {
    const toolUseId = `${++calls}`
    capture.noteTool({ toolUseId, toolName, input: { ...input } })
    effect()
    // Changes are assigned by the time at which they were written, so the waits keep the effect,
    // the end of the tool and what follows apart.
    await wait(20)
    capture.noteToolEnd(toolUseId)
    await wait(20)
  }, capture)
  // Not awaited, so `buildPatch` may ask for the files of the turn while its end is still being
  // worked on.
  void savepoints.onTurnEnd('session')
  const { text, unclear } = await capture.buildPatch()
  const diffs = parseGitDiffs(text, { source: 'commit' })
  const before = diffs.map(({ path: name, hunks }) => [name, applyHunks(read(name), hunks, true)])
  const unclearFiles = unclear.flatMap((patch) => parseGitDiffs(patch, { source: 'commit' }).map((diff) => diff.path))
  return { before: Object.fromEntries(before), reasons: [...capture.reasons], unclearFiles }
}

const format = { command: 'npm run format' }
const change =
  (...names: string[]) =>
  () => {
    for (const name of names) write(name, `${read(name)}formatted\n`)
  }

test.each(['claude-code', 'codex', 'pi'] as const)(
  'what a formatter has changed goes back with the turn of %s, and what the user has written meanwhile stays',
  async (agentKind) => {
    commitAll()
    const { before, reasons } = await takeTurn(async (run) => {
      await run('Bash', format, () => {
        change('src/a.ts', 'src/b.ts', 'new.ts')()
        fs.rmSync(at('old.ts'))
      })
      // The command has changed src/a.ts by now, so reading it here comes too late. The expected
      // 'one\ntwo\n' has to come from what the repository kept.
      if (agentKind !== 'codex') await run('Edit', { file_path: at('src/a.ts') }, change('src/a.ts'))
      write('mine.txt', 'by the user')
    }, agentKind)
    expect(before).toEqual({ 'src/a.ts': 'one\ntwo\n', 'src/b.ts': 'one\ntwo\n', 'new.ts': '', 'old.ts': 'one\ntwo\n' })
    expect(reasons).toEqual([])
  },
)

test.each([
  ['in the background', { command: 'npm run dev', run_in_background: true }, 0],
  ['beside its shell', { command: 'npm run dev > log &' }, 0],
  ['for a minute', { command: 'npm test' }, 60_000],
])('what is saved while a command runs %s may be the work of the user', async (_, command, length) => {
  commitAll()
  const { before, unclearFiles, reasons } = await takeTurn(async (run) => {
    await run('Edit', { file_path: at('src/a.ts') }, change('src/a.ts'))
    // The spy still passes the call inside the brackets through to the real clock. With 60,000 the
    // tool is noted as begun a minute ago, and as the effect restores the clock first, it ends
    // now: a command that ran for a minute.
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - length)
    await run('Bash', command, () => {
      clock.mockRestore()
      if (length) change('mine.txt')()
    })
    // For the two commands that leave something running, the file changes after the tool has
    // ended, when only that remainder could have written it.
    if (!length) change('mine.txt')()
    await wait(50)
    // A later short command still counts as the turn's own work, although something may be running
    // beside it.
    await run('Bash', format, change('src/b.ts'))
  })
  expect([Object.keys(before), unclearFiles, reasons]).toEqual([['src/a.ts', 'src/b.ts'], ['mine.txt'], []])
})

test('what a command changes that had to wait for the user is its work, and what the user did meanwhile is not', async () => {
  commitAll()
  const { before, unclearFiles } = await takeTurn(async (run, capture) => {
    const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 60_000)
    await run('Bash', format, () => {
      clock.mockRestore()
      change('mine.txt')()
      // The effect isn't awaited, so a blocking sleep puts time between the user's change and the
      // leave given next. What was written before that leave is unclear, what comes after it
      // belongs to the turn.
      execFileSync('sleep', ['0.1'])
      capture.noteAllowed('1')
      change('src/a.ts')()
    })
  })
  expect([Object.keys(before), unclearFiles]).toEqual([['src/a.ts'], ['mine.txt']])
})

test('the same holds in a worktree, which gets no savepoints', async () => {
  commitAll()
  const main = folder
  // The helpers build their paths from `folder`, so from here on they work in the worktree.
  folder = path.join(home, 'worktree')
  execFileSync('git', ['worktree', 'add', '-q', folder], { cwd: main, stdio: 'ignore' })
  const { before, reasons } = await takeTurn((run) => run('Bash', format, change('src/a.ts', 'src/b.ts')))
  expect([Object.keys(before), reasons]).toEqual([['src/a.ts', 'src/b.ts'], []])
  // Worktrees share the refs of their repository, so a savepoint made for this one would show up
  // here.
  expect(execFileSync('git', ['for-each-ref', 'refs/marnu'], { cwd: main, encoding: 'utf8' })).toBe('')
})

test('a secret file that a command has changed is named, one that it has read is not', async () => {
  commitAll()
  write('.env', 'KEY=1')
  const remove = () => {
    for (const name of ['src/a.ts', 'server.pem']) fs.rmSync(at(name))
  }
  const { before, reasons } = await takeTurn((run) => run('Bash', { command: 'rm src/a.ts server.pem' }, remove))
  expect([Object.keys(before), reasons]).toEqual([['src/a.ts'], ['sensitive-file']])
  // This turn starts from what the first has left, without src/a.ts and server.pem. The command
  // names .env but leaves it as it was, so no reason may appear.
  const other = await takeTurn((run) => run('Bash', { command: 'sh read.sh .env' }, change('src/b.ts')))
  expect(other.reasons).toEqual([])
})

test.each([
  ['in a folder without git', 'npm run format', () => {}, ['no-savepoint']],
  [
    'without savepoints',
    'npm run format',
    () => {
      commitAll()
      // Has to be written before `takeTurn`, which creates the savepoints with `home` as their
      // data folder.
      fs.writeFileSync(path.join(home, 'git-safety.json'), '{"mode":"off"}')
    },
    ['no-savepoint'],
  ],
  ['unless the command names all that it writes', "cat > src/a.ts <<'EOF'\nrun it\nEOF\nrm src/b.ts", () => {}, []],
])('%s more may have changed than is listed', async (_, command, prepare, expected) => {
  prepare()
  // The command is only noted and never run. In the last case the missing repository doesn't
  // matter, because each file it writes is named and so can be read beforehand.
  const { reasons } = await takeTurn((run) => run('Bash', { command }, change('src/a.ts')))
  expect(reasons).toEqual(expected)
})

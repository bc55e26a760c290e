/*
 * Drives the recorder of turn changes end to end on real files in a temporary folder, with a test
 * database behind it. A typical test begins a turn, tells the recorder of a tool just before the
 * files change, ends the turn and then reverts or reapplies its summary through the router. The
 * outcome is judged by comparing the whole folder before and after. The folder, database and app
 * are module variables that are made anew for each test, and a test may start a second app on the
 * same data to stand for a restart. Two smaller parts, the reading of paths from commands and the
 * picture of a folder at its start, are also tested directly.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import fsPromises from 'node:fs/promises'
import os from 'node:os'
import path from 'node:path'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { type TurnChangeSetSummary, turnChangeChannels } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { silentLogger, startTestRecords } from '../records.testing'
import { createTurnChanges } from '.'
import { pathsInCommand } from './commandPaths'
import { FolderStart } from './folderStart'

const { turnChanges } = turnChangeChannels
let home: string
let folder: string
let database: TestDatabase
/**
 * The helpers read this variable at the time of the call, so a test that assigns a new app sends
 * all later calls to it.
 */
let app: ReturnType<typeof startApp>
/** What the folder's repository tells of files that the turn has changed: their earlier text, null for none. */
const savepoint = new Map<string, string | null>()

beforeEach(async () => {
  // The real path is taken because the system's temporary folder can itself be a symbolic link,
  // and paths that are compared later have to agree.
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-turns-')))
  // The quote and the spaces let the tests cover a path that careless quoting would break.
  folder = path.join(home, "it's a project")
  fs.mkdirSync(folder)
  database = await createTestDatabase()
  // Both sessions work in the same folder, which the tests of overlapping turns need.
  for (const id of ['one', 'two']) {
    const sql = `INSERT INTO sessions (id, title, working_dir, created_at, updated_at) VALUES (?, 'x', ?, 0, 0)`
    await database.client.exec(sql, [id, folder])
  }
  app = startApp()
})
afterEach(async () => {
  // The app goes first, while the database and the folder it works with are still there.
  await app.changes.dispose()
  database.close()
  fs.rmSync(home, { recursive: true, force: true })
})

/** The app as it starts on what an earlier run has left. */
function startApp() {
  const { router, ask, told } = startTestRecords(database.client)
  // The records live beside the project folder, not in it, so look() doesn't see them and they
  // can't disturb a comparison.
  const changes = createTurnChanges({
    userDataDir: path.join(home, 'data'),
    accounts: {
      captureDataOwnerBroadcastScope: () => ({ ownerScopeKey: 'local' }),
      isDataOwnerBroadcastScopeCurrent: () => true,
    },
    localDb: { getDbClient: () => database.client },
    router,
    detectSensitivePath: (file) => (file.endsWith('.env') ? 'env-file' : undefined),
    // An empty map answers undefined, which stands for a folder without a repository. With entries
    // there are three cases: a text is the earlier content, null says that the file did not exist,
    // and a file that is not in the map gets no callback at all, so its past stays unknown.
    readTurnFiles: async () =>
      savepoint.size === 0
        ? undefined
        : {
            changed: [...savepoint.keys()],
            skipped: [],
            listSame: async () => [],
            async read(files, onFile) {
              for (const file of files) {
                const text = savepoint.get(file)
                // The test is for undefined and not for falsy, as null is an answer of its own and
                // has to reach the callback.
                if (text !== undefined)
                  onFile(file, text === null ? null : { bytes: Buffer.from(text), mode: 0o100644 })
              }
            },
          },
    logger: silentLogger,
  })
  return { changes, ask, told }
}

const write = (name: string, content: string | Buffer) => {
  fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true })
  fs.writeFileSync(path.join(folder, name), content)
}
const remove = (name: string) => fs.rmSync(path.join(folder, name))

/** Every file of the project with its content. */
function look(): Record<string, string> {
  const names = fs.readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort()
  const isFile = (name: string) => fs.statSync(path.join(folder, name)).isFile()
  // Latin-1 gives each byte a character of its own, so bytes that are not valid UTF-8 still
  // compare exactly. A folder has '/' for content, which makes an empty folder that is left over
  // show up as a difference.
  return Object.fromEntries(
    names.map((name) => [name, isFile(name) ? fs.readFileSync(path.join(folder, name), 'latin1') : '/']),
  )
}

/**
 * Puts the user's message into the database before the turn begins, since the list of turns goes
 * by the state of that message. The returned client id lets a test rewind it later.
 */
async function beginTurn(
  sessionId = 'one',
  agentKind: AgentKind = 'claude-code',
  workingDir = folder,
): Promise<string> {
  const clientId = `message-${Math.random()}`
  const sql = `INSERT INTO messages (id, session_id, client_id, role, content, created_at) VALUES (?, ?, ?, 'user', '', 1)`
  await database.client.exec(sql, [clientId, sessionId, clientId])
  const createOpts = { agentKind, workingDir } as QueuedAgentInput['createOpts']
  await app.changes.begin(sessionId, { clientId, createOpts })
  return clientId
}

/** The agent tells of the tool, then runs it. */
function runTool(toolName: string, input: Record<string, unknown>, run: () => void, sessionId = 'one') {
  const event = { type: 'tool_use', source: 'claude-code', data: { toolName, input } } satisfies SessionEvent
  app.changes.noteEvent(sessionId, event)
  run()
}
const edit = (name: string, content: string | Buffer, sessionId?: string) =>
  runTool('Write', { file_path: path.join(folder, name), content }, () => write(name, content), sessionId)

/**
 * Relies on the list having the newest turn last, with any unclear changes standing before the
 * turn's main entry. It throws where nothing was recorded, so tests that expect no record call
 * finish themselves.
 */
async function endTurn(sessionId = 'one'): Promise<TurnChangeSetSummary> {
  await app.changes.finish(sessionId)
  const [summary] = (await app.ask(turnChanges.list, sessionId)).slice(-1)
  if (!summary) throw new Error('nothing was recorded')
  return summary
}

/**
 * A rename shows just its new path, for example 'renamed to.txt'.
 */
const names = ({ files }: TurnChangeSetSummary) => files.map((file) => `${file.status} ${file.path}`)
const revert = ({ sessionId, id }: TurnChangeSetSummary) => app.ask(turnChanges.revert, { sessionId, id })
const reapply = ({ sessionId, id }: TurnChangeSetSummary) => app.ask(turnChanges.reapply, { sessionId, id })
const lines = (count: number) => Array.from({ length: count }, (_, at) => `line ${at}\n`).join('')

test('a turn is taken back and put back to the byte, in a folder without a repository', async () => {
  write('text.txt', lines(40))
  // The name needs quoting in a diff, and the content has a byte order mark, CRLF line ends and no
  // newline at the end. Each of these is lost easily when text is split into lines and joined
  // again.
  write('windows "ä"\ttab.txt', '\ufeffone\r\ntwo\r\nno end')
  write('rewritten.txt', lines(5000))
  write('gone/old.txt', 'old\n')
  write('removed.txt', 'removed')
  write('only read.txt', 'read\n')
  const before = look()

  await beginTurn()
  edit('text.txt', lines(40).replace('line 3\n', 'changed\n').replace('line 30\n', ''))
  edit('windows "ä"\ttab.txt', '\ufeffone\r\nTWO\r\nno end\n')
  edit('rewritten.txt', lines(5000).replaceAll('line', 'row'))
  edit('new/deep/file.txt', 'new\n')
  edit('new/__init__.py', '')
  // It is absent both before and after the turn, so it must not turn up among the changes.
  edit('came and went', 'x')
  remove('came and went')
  // After the cd, old.txt means gone/old.txt. The file that is only read is named as well, but it
  // has not changed and so is not listed.
  runTool('Bash', { command: "rm 'removed.txt' && cat 'only read.txt' && cd gone && rm old.txt > /dev/null" }, () => {
    remove('removed.txt')
    remove('gone/old.txt')
  })
  const after = look()
  const summary = await endTurn()
  expect(names(summary).sort()).toEqual([
    'added new/__init__.py',
    'added new/deep/file.txt',
    'deleted gone/old.txt',
    'deleted removed.txt',
    'modified rewritten.txt',
    'modified text.txt',
    'modified windows "ä"\ttab.txt',
  ])
  expect(summary).toMatchObject({ state: 'complete', isReversible: true, fileCount: 7 })
  expect(summary.files.find((file) => file.path === 'text.txt')).toMatchObject({ additions: 1, deletions: 2 })
  expect(app.told(turnChanges.onUpdated.name)).toEqual([{ sessionId: 'one', summary }])
  const [detail] = await app.ask(turnChanges.details, { sessionId: 'one', ids: [summary.id] })
  expect(detail?.diffs).toHaveLength(7)

  expect(await revert(summary)).toMatchObject({ kind: 'done', summary: { workspaceState: 'reverted' } })
  expect(look()).toEqual(before)
  // Reverting what is already reverted succeeds and leaves the files alone.
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual(before)
  expect(await reapply(summary)).toMatchObject({ kind: 'done', summary: { workspaceState: 'applied' } })
  // The folder that the turn left empty is none of its changes.
  expect(look()).toEqual(Object.fromEntries(Object.entries(after).filter(([name]) => name !== 'gone')))
})

test('commands that remove, move or change many files are taken back, too', async () => {
  for (const name of ['old/a.txt', 'old/deep/b.txt', 'moved/c.txt', 'one.ts', 'two.ts', 'kept.js', 'into/x'])
    write(name, name)
  const before = look()
  await beginTurn()
  const at = (name: string) => path.join(folder, name)
  runTool('Bash', { command: 'rm -rf old && mv moved new && cp kept.js into && cd into' }, () => {
    fs.rmSync(at('old'), { recursive: true })
    fs.renameSync(at('moved'), at('new'))
    fs.copyFileSync(at('kept.js'), at('into/kept.js'))
  })
  runTool('Bash', { command: "echo y > x; sed -i 's/o/0/' ../*.ts" }, () => {
    write('into/x', 'y')
    write('one.ts', '0ne.ts')
    write('two.ts', 'tw0.ts')
  })
  const summary = await endTurn()
  // The eight are two deletions under old, the move as one deletion and one addition, the copied
  // kept.js, and the changed into/x, one.ts and two.ts.
  expect(summary).toMatchObject({ fileCount: 8, incompleteReasons: [] })
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual(before)
})

test('a file that became a folder, and a folder that became a file, are taken back and put back', async () => {
  write('config', 'one\n')
  write('tools/run', 'two\n')
  const before = look()
  await beginTurn()
  runTool('Bash', { command: 'rm -r config tools' }, () => {
    for (const name of ['config', 'tools']) fs.rmSync(path.join(folder, name), { recursive: true })
  })
  edit('config/index', 'three\n')
  edit('tools', 'four\n')
  const after = look()
  const summary = await endTurn()
  // Each of the two names counts twice, once for the path that went and once for the one that
  // came: config and config/index, tools/run and tools.
  expect(summary).toMatchObject({ fileCount: 4, incompleteReasons: [] })
  // The order of steps matters here: config/index and its folder have to go before config can be a
  // file again, and the file tools before tools/run can return.
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual(before)
  expect(await reapply(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual(after)

  // Where the folder holds more by now, nothing changes.
  write('config/notes', 'mine\n')
  const now = look()
  // To bring back the file config, the folder of that name would have to go, and with it the
  // user's notes. The whole revert is refused, so tools stays as it is, too.
  expect(await revert(summary)).toMatchObject({ kind: 'refused' })
  expect(look()).toEqual(now)
})

test('what a command names in a folder of built files counts, the other files there do not', async () => {
  for (const name of ['notes.txt', 'dist/bundle.js', 'out/old.txt']) write(name, name)
  await beginTurn()
  // The dist folder is removed as a whole and its bundle is not reported, whereas the files in out
  // are named one by one. The copy names only the folder, from which out/notes.txt has to be
  // worked out.
  runTool('Bash', { command: 'rm -rf dist; echo 1 > out/report.txt && cp notes.txt out/ && rm out/old.txt' }, () => {
    fs.rmSync(path.join(folder, 'dist'), { recursive: true })
    write('out/report.txt', '1\n')
    write('out/notes.txt', 'notes.txt')
    remove('out/old.txt')
  })
  const summary = await endTurn()
  expect(names(summary).sort()).toEqual(['added out/notes.txt', 'added out/report.txt', 'deleted out/old.txt'])
  // Leaving out the built files does not make the record incomplete.
  expect(summary.incompleteReasons).toEqual([])
})

test('where a file was changed since, nothing is written and the file is named', async () => {
  write('a.txt', lines(20))
  await beginTurn()
  edit('a.txt', lines(20).replace('line 3\n', 'agent\n'))
  edit('b.txt', 'b\n')
  const summary = await endTurn()

  write('a.txt', lines(20).replace('line 3\n', 'the user\n'))
  const changed = look()
  // Only a.txt is in conflict, yet b.txt is not removed either: a revert does all of its files or
  // none.
  expect(await revert(summary)).toMatchObject({ kind: 'refused', reason: 'conflict', files: ['a.txt'] })
  expect(look()).toEqual(changed)

  // Changes elsewhere in the file stay.
  write('a.txt', `first\n${lines(20).replace('line 3\n', 'agent\n').replace('line 15', 'the user')}`)
  // The new first line has moved the agent's change from the fourth line to the fifth, so the
  // place must be found by the text around it and not by line number alone.
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual({ 'a.txt': `first\n${lines(20).replace('line 15', 'the user')}` })

  write('b.txt', 'mine\n')
  // The turn had added b.txt, and by now another file has that name. Putting the turn back would
  // overwrite it.
  expect(await reapply(summary)).toMatchObject({ kind: 'refused', files: ['b.txt'] })
  expect(look()['b.txt']).toBe('mine\n')
})

test('a turn is taken back though a later one has changed other lines', async () => {
  write('a.txt', lines(20))
  // The two turns change neighbouring lines, so each one's surroundings contain the other's
  // change. Both also append a function with the same closing line, which makes the end of the
  // file easy to mix up.
  const [original, first] = [lines(20), (text: string) => `${text.replace('line 5', 'FIRST')}function one() {\n}\n`]
  const second = (text: string) => `${text.replace('line 6', 'SECOND')}function two() {\n}\n`
  const turns: TurnChangeSetSummary[] = []
  for (const change of [first, second]) {
    await beginTurn()
    edit('a.txt', change(look()['a.txt'] ?? ''))
    turns.push(await endTurn())
  }
  const [one, two] = turns
  if (!one || !two) throw new Error('a turn is missing')
  // Each row holds an action, its turn and the text expected afterwards, and builds on the row
  // before. In the last one, function one has to return ahead of function two, which is there
  // already.
  const steps = [
    [revert, one, second(original)],
    [revert, two, original],
    [reapply, one, first(original)],
    [reapply, two, second(first(original))],
    [revert, one, second(original)],
    [reapply, one, second(first(original))],
  ] as const
  for (const [act, turn, text] of steps) {
    expect(await act(turn)).toMatchObject({ kind: 'done' })
    expect(look()['a.txt']).toBe(text)
  }
  // What nobody can place stays as it is.
  write('a.txt', 'all is new\n')
  expect(await revert(one)).toMatchObject({ kind: 'refused', files: ['a.txt'] })
})

test('a revert that is cut off at any moment is ended by the next start', async () => {
  const calls = ['open', 'rename', 'rm', 'mkdir', 'rmdir'] as const
  // Each round lets the revert get one file system call further than the last. There is no upper
  // bound, as the loop ends with the first round in which the revert finishes by itself.
  for (let moment = 1; ; moment++) {
    // The round before may have left either the old or the new files, so each starts from an empty
    // folder.
    fs.rmSync(folder, { recursive: true })
    write('a.txt', 'old a\n')
    write('b.txt', 'old b\n')
    write('d', 'old d\n')
    const old = look()
    await beginTurn()
    edit('a.txt', 'new a\n')
    edit('b.txt', 'new b\n')
    edit('c/c.txt', 'new c\n')
    // Turning the file d into a folder makes the revert remove folders as well as files, which
    // gives more kinds of moments to be cut off at.
    runTool('Bash', { command: 'rm d' }, () => remove('d'))
    edit('d/d.txt', 'new d\n')
    const now = look()
    const summary = await endTurn()

    let made = 0
    let cutOff = () => {}
    const isCutOff = new Promise<'cut off'>((resolve) => {
      cutOff = () => resolve('cut off')
    })
    const spies = calls.map((name) => {
      const real = fsPromises[name] as (...args: unknown[]) => Promise<unknown>
      return vi.spyOn(fsPromises, name).mockImplementation(((...args: unknown[]) => {
        // With moment 3, the first two calls are real and the third never settles, nor does any
        // after it. To the files this looks like a process that died there.
        if (++made < moment) return real(...args)
        cutOff()
        return new Promise(() => {})
      }) as never)
    })
    const end = await Promise.race([revert(summary), isCutOff])
    // The real functions have to be back before the next app starts, or its recovery would hang in
    // the same way.
    for (const spy of spies) spy.mockRestore()
    if (end !== 'cut off') {
      // Guards against a test that proves nothing: if the spied functions were not the ones used,
      // the revert would finish in the first round.
      expect(moment).toBeGreaterThan(8)
      break
    }
    const notes = path.join(home, 'data/turn-changes/unfinished')
    // A note in this folder marks the point of no return. Once it is there, the next start
    // completes the revert; before that, the files must be just as the turn left them.
    const isBegun = fs.existsSync(notes) && fs.readdirSync(notes).some((name) => name.endsWith('.json'))
    app = startApp()
    const [found] = (await app.ask(turnChanges.list, 'one')).slice(-1)
    const workspaceState = isBegun ? 'reverted' : 'applied'
    // The moment is part of both sides so that a failure shows which round it was.
    expect({ moment, workspaceState: found?.workspaceState, files: look() }).toEqual({
      ...{ moment, workspaceState },
      files: isBegun ? old : now,
    })
  }
})

test('what the user changed after a crash stays his', async () => {
  write('a.txt', 'old\n')
  await beginTurn()
  edit('a.txt', 'new\n')
  edit('b.txt', 'new\n')
  const summary = await endTurn()
  // Its first call never settles, which leaves the revert begun but not ended.
  const rename = vi.spyOn(fsPromises, 'rm').mockImplementation(() => new Promise(() => {}))
  void revert(summary)
  await vi.waitFor(() => expect(rename).toHaveBeenCalled())
  rename.mockRestore()
  write('b.txt', 'the user\n')
  app = startApp()
  // Completing the revert would mean deleting b.txt, which now holds the user's text. The start
  // goes the other way, leaving the turn applied and a.txt with the agent's content.
  expect(await app.ask(turnChanges.list, 'one')).toMatchObject([{ workspaceState: 'applied' }])
  expect(look()).toEqual({ 'a.txt': 'new\n', 'b.txt': 'the user\n' })
})

test('a turn is taken back in the main folder once its session has left the worktree', async () => {
  const move = (to: string) => database.client.exec("UPDATE sessions SET working_dir = ? WHERE id = 'one'", [to])
  const worktree = '.marnu-worktrees/x'
  await move(path.join(folder, worktree))
  await beginTurn('one', 'claude-code', path.join(folder, worktree))
  // The name carries the worktree's path because edit() resolves it from the main folder.
  edit(`${worktree}/a.txt`, 'a\n')
  const summary = await endTurn()
  write('a.txt', 'a\n')
  await move(folder)
  // The changes are applied relative to the folder the session is in now. The main folder's a.txt
  // goes, and the copy in the worktree is not touched.
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toMatchObject({ [`${worktree}/a.txt`]: 'a\n' })
  expect(look()['a.txt']).toBeUndefined()
  expect(await reapply(summary)).toMatchObject({ kind: 'done' })
  expect(look()['a.txt']).toBe('a\n')
})

test('two turns at once in one folder are shown, but neither can be taken back', async () => {
  await beginTurn('one')
  edit('a.txt', 'a\n', 'one')
  const first = await endTurn('one')
  await beginTurn('one')
  edit('b.txt', 'b\n', 'one')
  // While the session has a turn running, even an earlier turn that is complete can't be reverted.
  expect(await revert(first)).toMatchObject({ kind: 'refused', reason: 'busy' })
  await beginTurn('two')
  edit('c.txt', 'c\n', 'two')
  for (const summary of [await endTurn('one'), await endTurn('two')]) {
    expect(summary).toMatchObject({ isReversible: false, incompleteReasons: ['concurrent-workspace'] })
    expect(await revert(summary)).toMatchObject({ kind: 'refused', reason: 'unsupported' })
  }
  // This turn ended before the others overlapped, so it stays reversible and works again once they
  // are done.
  expect(await revert(first)).toMatchObject({ kind: 'done' })
  expect(Object.keys(look())).toEqual(['b.txt', 'c.txt'])
})

test('a turn that only talks and reads takes nothing away from its neighbour', async () => {
  write('notes.txt', 'x\n')
  await beginTurn('one')
  await beginTurn('two')
  // The command names a file but changes none, so the overlap of the two turns doesn't count as
  // concurrent work.
  runTool('Bash', { command: 'cat notes.txt | head -3' }, () => {}, 'one')
  edit('a.txt', 'a\n', 'two')
  runTool('Read', { file_path: path.join(folder, 'a.txt') }, () => {}, 'one')
  // Nothing is recorded for this session, and endTurn() would throw on that.
  await app.changes.finish('one')
  const summary = await endTurn('two')
  expect(summary).toMatchObject({ isReversible: true, incompleteReasons: [] })
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(await app.ask(turnChanges.list, 'one')).toEqual([])
})

test('the patterns of a command stand for the files that the shell means, however many stars they have', () => {
  const names = ['a.ts', 'ab.ts', 'b.js', '.hidden.ts', 'a'.repeat(200)]
  for (const name of names) write(name, '')
  const found = (pattern: string) =>
    pathsInCommand(`touch ${pattern}`, folder).paths.flatMap((file) => {
      const name = path.relative(folder, file)
      return names.includes(name) ? name : []
    })
  // As in a shell, a star does not match a leading dot, so .hidden.ts is missing.
  expect(found('*.ts').sort()).toEqual(['a.ts', 'ab.ts'])
  // The question mark stands for exactly one character, which rules out ab.ts.
  expect(found('?.*s').sort()).toEqual(['a.ts', 'b.js'])
  expect(found('a**b*.t?')).toEqual(['ab.ts'])
  // Four of the five names match, all but the hidden one.
  expect(found('*')).toHaveLength(4)
  const begun = performance.now()
  // Against the name of 200 times 'a', a matcher that tries each way to share the letters among
  // the stars would practically not end. Neither pattern matches, so no early success can hide
  // that.
  for (const word of [`${'*'.repeat(40)}x`, `${'a*'.repeat(100)}b`]) expect(found(word)).toEqual([])
  expect(performance.now() - begun).toBeLessThan(1000)
})

test('what is secret, elsewhere or no text is left out, and said so', async () => {
  write('picture.png', Buffer.from([0xff, 0xfe]))
  write('untouched.png', Buffer.from([0xff, 0xfe]))
  fs.symlinkSync(fs.mkdtempSync(path.join(home, 'elsewhere-')), path.join(folder, 'way out'))
  await beginTurn()
  edit('.env', 'KEY=1')
  edit('picture.png', Buffer.from([0xff]))
  // Writing the same bytes again is no change.
  edit('untouched.png', Buffer.from([0xff, 0xfe]))
  edit('way out/outside.txt', 'x\n')
  edit('fine.txt', 'x\n')
  runTool('Bash', { command: 'mkdir build; cat .env' }, () => fs.mkdirSync(path.join(folder, 'build')))
  const summary = await endTurn()
  expect(names(summary)).toEqual(['added fine.txt'])
  // Each reason stands once, though .env was both written and named in a command.
  expect([...summary.incompleteReasons].sort()).toEqual(['binary-file', 'outside-workspace', 'sensitive-file'])
  // An incomplete record can still be reverted, as far as it goes: fine.txt is taken back and the
  // picture stays as the agent left it.
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(Object.keys(look())).toContain('picture.png')
})

test("an agent's own diff of the turn counts, with renames and without secrets", async () => {
  // The temporary home and the switched-off system settings keep the machine's own git
  // configuration out of the result. A commit needs a name and an address, so both are passed
  // along.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], {
      cwd: folder,
      env: { PATH: process.env.PATH, HOME: home, GIT_CONFIG_NOSYSTEM: '1' },
      encoding: 'utf8',
    })
  git('init', '-q')
  write('from.txt', `${lines(30)}160000 tokens\n`)
  git('add', '.')
  git('commit', '-qm', 'one')
  // Stages everything first, so that new and removed files are in the diff and git can pair them
  // as a rename.
  const diffOf = (turnId: string, isComplete: boolean): SessionEvent => {
    git('add', '-A')
    const data = { turnId, diff: git('diff', '--cached', '-M'), cwd: folder, isComplete }
    return { type: 'turn_diff', source: 'codex', data }
  }
  await beginTurn('one', 'codex')
  remove('from.txt')
  write('to.txt', `${lines(30).replace('line 4', 'changed')}160000 tokens\n`)
  write('.env', 'KEY=1\n')
  app.changes.noteEvent('one', diffOf('turn', false))
  // The later diff of the same turn id replaces the earlier one, while the one with another id,
  // which also contains other.txt, is ignored.
  app.changes.noteEvent('one', diffOf('turn', true))
  write('other.txt', 'of another turn')
  app.changes.noteEvent('one', diffOf('another', true))
  const summary = await endTurn()
  expect(names(summary)).toEqual(['renamed to.txt'])
  expect(summary).toMatchObject({ providerTurnId: 'turn', incompleteReasons: ['sensitive-file'], isReversible: true })
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()['from.txt']).toBe(`${lines(30)}160000 tokens\n`)
  expect(look()['to.txt']).toBeUndefined()
})

test("what an agent's own diff alone names stands beside what its tools have changed", async () => {
  write('edited.txt', lines(9))
  write('moved.txt', 'one\ntwo\n')
  const before = look()
  await beginTurn('one', 'codex')
  write('edited.txt', `${lines(9).replace('line 4', 'changed')}and more\n`)
  write('made.txt', 'made\n')
  remove('moved.txt')
  write('there.txt', 'one\n2\n')
  const diff = [
    ...['diff --git a/edited.txt b/edited.txt', '--- a/edited.txt', '+++ b/edited.txt'],
    ...['@@ -4,3 +4,3 @@', ' line 3', '-line 4', '+changed', ' line 5'],
    ...['diff --git a/made.txt b/made.txt', 'new file mode 100644', '--- /dev/null', '+++ b/made.txt'],
    ...['@@ -0,0 +1 @@', '+as it was first'],
    ...['diff --git a/moved.txt b/there.txt', 'rename from moved.txt', 'rename to there.txt'],
    ...['--- a/moved.txt', '+++ b/there.txt', '@@ -1,2 +1,2 @@', ' one', '-two', '+2', ''],
  ].join('\n')
  const data = { turnId: 'turn', diff, cwd: folder, isComplete: false }
  edit('own.txt', 'own\n')
  app.changes.noteEvent('one', { type: 'turn_diff', source: 'codex', data })
  const summary = await endTurn()
  // The rename that only the diff tells of is listed as a deletion and an addition.
  expect(names(summary).sort()).toEqual([
    'added made.txt',
    'added own.txt',
    'added there.txt',
    'deleted moved.txt',
    'modified edited.txt',
  ])
  expect(summary.incompleteReasons).toEqual([])
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  // Only the diff's own hunk is undone in edited.txt, so 'and more' survives. The file made.txt is
  // removed even though its text differs from the diff.
  expect(look()).toEqual({ ...before, 'edited.txt': `${lines(9)}and more\n` })
})

test('without a repository, the files are known as they were before the first tool', async () => {
  write('old.txt', 'old\n')
  write('late.txt', 'old\n')
  write('.env', 'KEY=1\n')
  fs.mkdirSync(path.join(folder, 'node_modules'))
  const past = Date.now() / 1000 - 60
  const isSensitive = (file: string) => file.endsWith('.env')
  // The clock of the files can't be set back, so the turn begins in the future.
  const begin = (startedAt: number) => new FolderStart({ folder, startedAt, isSensitive })
  const [start, early] = [begin(Date.now() + 60_000), begin(past)]
  const find = (name: string) => start.find(path.join(folder, name))
  // The folder is read in the background, so the text is there only after a while.
  await vi.waitFor(() => expect(find('old.txt')).toMatchObject({ exists: true, text: 'old\n' }))
  // Stopped before the file changes, so the new text can't be taken for the old one.
  start.stop()
  write('old.txt', 'new\n')
  expect(find('old.txt')?.text).toBe('old\n')
  // The folder is known well enough to say that these files did not exist, which is more than the
  // undefined below, where nothing is known.
  expect([find('new.txt'), find('new/one.txt')]).toMatchObject([{ exists: false }, { exists: false }])
  expect([find('.env'), find('node_modules/one.js'), find('../elsewhere')]).toEqual([undefined, undefined, undefined])
  // Changed since, by whomever.
  expect(early.find(path.join(folder, 'late.txt'))).toBeUndefined()
})

test('files that were changed before the host could look are known as they were', async () => {
  write('a.txt', lines(9))
  write('gone.txt', 'gone\n')
  const before = look()
  await beginTurn('one', 'codex')
  write('a.txt', lines(9).replace('line 4', 'changed'))
  write('new.txt', 'new\n')
  remove('gone.txt')
  // The event comes after the change, so the old text has to be worked out backwards: the hunk is
  // undone on the present a.txt, an added file had no past, and a deleted one is given in full.
  const diff = '@@ -4,3 +4,3 @@\n line 3\n-line 4\n+changed\n line 5\n'
  const changes = [
    { path: path.join(folder, 'a.txt'), kind: { type: 'update' }, diff },
    { path: path.join(folder, 'new.txt'), kind: { type: 'add' }, diff: 'new\n' },
    { path: path.join(folder, 'gone.txt'), kind: { type: 'delete' }, diff: 'gone\n' },
  ]
  runTool('file_change', { changes }, () => undefined)
  // What was learned first must hold. If the state at this second tool counted as the beginning,
  // new.txt would be listed as modified and not as added.
  runTool('command_execution', { command: "/bin/bash -lc 'echo more >> new.txt'" }, () =>
    write('new.txt', 'new\nmore\n'),
  )
  const summary = await endTurn()
  expect(names(summary)).toEqual(['modified a.txt', 'added new.txt', 'deleted gone.txt'])
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual(before)
})

test('what subagents change in the turn that has begun them is a part of it, though a later command names the file', async () => {
  for (const name of ['edited', 'before']) write(name, 'old\n')
  // Sends the state of a subagent's task, which decides the turn that its later changes belong to.
  const tell = (taskId: string, status: string) =>
    app.changes.noteEvent('one', {
      ...{ type: 'agent_task_update', source: 'codex', turnScope: 'background' },
      data: { agentKind: 'codex', taskId, parentToolUseId: taskId, status },
    })
  // Writes first and tells afterwards, with the parent tool id tying the change to its task.
  const editBeside = (taskId: string, name: string) => {
    write(name, 'new\n')
    const diff = '@@ -1 +1 @@\n-old\n+new\n'
    const changes = [{ path: path.join(folder, name), kind: { type: 'update' }, diff }]
    app.changes.noteEvent('one', {
      ...{ type: 'tool_use', source: 'codex', turnScope: 'background', agentMeta: { parentToolUseId: taskId } },
      data: { toolName: 'file_change', input: { changes } },
    })
  }
  // This task runs before the turn begins, so its work is not part of that turn, even when it is
  // reported as running again.
  tell('left at work', 'running')
  await beginTurn('one', 'codex')
  tell('left at work', 'running')
  tell('new', 'running')
  editBeside('left at work', 'before')
  editBeside('new', 'edited')
  // With the clock a minute ahead, both files look older than the command that names them, so the
  // command can't claim them as its work.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  runTool('command_execution', { command: 'git add edited before' }, () => {})
  clock.mockRestore()
  const summary = await endTurn()
  expect(names(summary)).toEqual(['modified edited'])
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual({ before: 'new\n', edited: 'old\n' })

  // The agent gives it another task.
  tell('left at work', 'completed')
  write('before', 'old\n')
  await beginTurn('one', 'codex')
  tell('left at work', 'running')
  editBeside('left at work', 'before')
  // The task was completed and then started again within this turn, so the same file now counts.
  expect(names(await endTurn())).toEqual(['modified before'])
})

test('what the user writes while an agent works is not its work, though its commands name the file', async () => {
  for (const name of ['mine', 'made']) savepoint.set(path.join(folder, name), null)
  await beginTurn('one', 'codex')
  write('mine', 'by the user\n')
  // File times come from the real clock, while Date.now() runs a minute ahead. So 'mine' looks a
  // minute older than the command and is left to the user, while 'made' gets the command's own
  // time and counts as its work.
  const later = Date.now() + 60_000
  const clock = vi.spyOn(Date, 'now').mockReturnValue(later)
  write('made', 'old\n')
  fs.utimesSync(path.join(folder, 'made'), later / 1000, later / 1000)
  runTool('Bash', { command: 'make mine made' }, () => {})
  clock.mockRestore()
  const summary = await endTurn()
  // The map outlives the test and no hook empties it. An entry left behind would make later tests
  // run as if their folder had a repository.
  savepoint.clear()
  expect(names(summary)).toEqual(['added made'])
})

test('what the user may have changed goes back only by itself', async () => {
  for (const name of ['mine', 'made']) {
    write(name, 'old\n')
    savepoint.set(path.join(folder, name), 'old\n')
  }
  await beginTurn()
  edit('own', 'new\n')
  // The command goes on in the background, so for changes that follow nobody can tell whether it
  // or the user made them.
  runTool('Bash', { command: 'npm run dev', run_in_background: true }, () => {})
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  for (const name of ['mine', 'made']) write(name, 'new\n')
  const summary = await endTurn()
  clock.mockRestore()
  savepoint.clear()
  const unclear = (await app.ask(turnChanges.list, 'one')).filter(({ isUnclear }) => isUnclear)
  // Each unclear file has an entry of its own, apart from the one for what the agent surely did.
  expect([names(summary), ...unclear.map(names)]).toEqual([['added own'], ['modified mine'], ['modified made']])
  expect(await revert(summary)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual({ mine: 'new\n', made: 'new\n' })
  // Reverts only the second unclear entry, to show that each can be taken back without the others.
  for (const one of unclear.slice(1)) expect(await revert(one)).toMatchObject({ kind: 'done' })
  expect(look()).toEqual({ mine: 'new\n', made: 'old\n' })
})

test('a damaged list of the turns is made anew from what was kept of them, one that can not be read stays', async () => {
  await beginTurn()
  edit('a.txt', 'a\n')
  const first = await endTurn()
  const index = path.join(home, 'data/turn-changes/sessions/one/index.json')
  // An empty file, an entry that lacks its fields and JSON that is no list are all treated as
  // damaged, and the list comes back equal to what it was.
  for (const damaged of ['', '[{"id":"x"}]', '{}']) {
    fs.writeFileSync(index, damaged)
    expect(await app.ask(turnChanges.list, 'one')).toEqual([first])
  }
  // This time the damage is met when a turn is recorded, which must not lose the earlier one.
  fs.writeFileSync(index, '')
  await beginTurn()
  edit('b.txt', 'b\n')
  await endTurn()
  expect(await app.ask(turnChanges.list, 'one')).toMatchObject([{ id: first.id }, { fileCount: 1 }])

  const kept = fs.readFileSync(index)
  fs.rmSync(index)
  // A folder in place of the index makes reading it fail outright. That is not taken for damage:
  // the revert rejects, and nothing is made anew over an index that may be good.
  fs.mkdirSync(index)
  await expect(revert(first)).rejects.toThrow()
  await beginTurn()
  edit('c.txt', 'c\n')
  await app.changes.finish('one')
  fs.rmdirSync(index)
  fs.writeFileSync(index, kept)
  // Recording a turn while the index was unreadable has not harmed what was kept of the first
  // turn.
  expect(await revert(first)).toMatchObject({ kind: 'done' })
})

test('changes of a message that is gone, or never reached the agent, are not shown', async () => {
  const gone = await beginTurn()
  edit('a.txt', 'a\n')
  await endTurn()
  await beginTurn()
  edit('b.txt', 'b\n')
  // Drops the running turn, as for a message that did not reach the agent, so the finish that
  // follows records nothing.
  app.changes.clear('one')
  await app.changes.finish('one')
  expect(await app.ask(turnChanges.list, 'one')).toHaveLength(1)
  await database.client.exec('UPDATE messages SET rewind_at = 5 WHERE client_id = ?', [gone])
  expect(await app.ask(turnChanges.list, 'one')).toEqual([])
  // As part of a path, this id would lead out of the folder of the sessions. It yields an empty
  // list.
  expect(await app.ask(turnChanges.list, '../../x')).toEqual([])
})

test('what an agent has changed before it told of it goes back as well, as far as a savepoint knows it', async () => {
  for (const name of ['edited', 'removed', 'unknown']) write(name, 'old\n')
  for (const name of ['edited', 'removed']) savepoint.set(path.join(folder, name), 'old\n')
  savepoint.set(path.join(folder, 'made'), null)
  await beginTurn('one', 'codex')
  write('edited', 'new\n')
  write('made', 'new\n')
  write('unknown', 'new\n')
  remove('removed')
  // By the time the command is told of, its files have changed already, so their old state can
  // come only from the savepoint.
  runTool('Bash', { command: 'make edited made unknown; rm removed' }, () => {})
  const summary = await endTurn()
  savepoint.clear()
  expect(names(summary).sort()).toEqual(['added made', 'deleted removed', 'modified edited'])
  // The reason is the file 'unknown', which the savepoint doesn't have. Without an earlier text it
  // can't be listed as a change, and the revert leaves it alone.
  expect(summary.incompleteReasons).toEqual(['read-failed'])
  await revert(summary)
  expect(look()).toEqual({ edited: 'old\n', removed: 'old\n', unknown: 'new\n' })
})

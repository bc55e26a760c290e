/*
 * Drives the projects code through its request channels and its agent functions, with a database
 * and a temporary folder made anew for each test. Requests go in through app.ask, and app.told
 * gives back what was pushed, so a test can check both the answer and what the windows hear. The
 * pinned order and the project knowledge are called directly, without the router. Much of it turns
 * on one rule: a project stays the same project however its path is spelled.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { type SidebarSettings, sidebarOrderChannels, type TaskTagCommand } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { addSession } from '../localDb/schema/testRows'
import { createTestDatabase, type TestDatabase } from '../localDb/testing/testDatabase'
import { silentLogger, startTestRecords } from '../sessions/records.testing'
import { createProjects } from '.'
import { createProjectKnowledge } from './knowledge'
import { applyPinnedMutation } from './pinnedOrder'

const { sidebarSettings, localDb } = sidebarOrderChannels

let database: TestDatabase
let app: ReturnType<typeof startTestRecords>
let folder: string
let projects: ReturnType<typeof createProjects>
beforeEach(async () => {
  // On some systems, macOS among them, the temporary directory is itself reached through a link.
  // Resolving it here leaves no links on a path but those that a test makes.
  folder = realpathSync(mkdtempSync(path.join(os.tmpdir(), 'marnu-projects-')))
  database = await createTestDatabase()
  app = startTestRecords(database.client)
  projects = createProjects({
    router: app.router,
    // This owner stays current for good, so no test here goes through a change of owner.
    captureOwner: () => ({
      isCurrent: () => true,
      db: database.client,
      push: (channel, payload) => app.router.push(channel, payload),
    }),
    accounts: {
      // The settings file lands in the temporary folder, and so goes away with it after the test.
      ownerScopedUserDataPath: (...parts) => path.join(folder, ...parts),
      activeOwnerScopeKey: () => 'local',
    },
    dialogueRoot: path.join(folder, 'dialogues'),
  })
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true })
})

// A row holds a title, the arguments of applyPinnedMutation and the resulting order joined by
// spaces. In the reorder row the window started from a b c, but meanwhile d came in and b went.
// Its wish c a b therefore ends as d c a: d keeps its place in front, b does not come back, and c
// moves before a.
test.each<[string, Parameters<typeof applyPinnedMutation>, string]>([
  ['a pin goes to the top', [['a', 'b', 'c'], { kind: 'promote', entryId: 'c' }], 'c a b'],
  ['one that is there already changes nothing', [['a', 'b'], { kind: 'promote', entryId: 'a' }], 'a b'],
  ['a removed one goes in every spelling', [['local:C:/Web', 'b'], { kind: 'remove', entryId: 'local:c:/web' }], 'b'],
  [
    'a new order keeps what another window has done meanwhile',
    [['d', 'a', 'c'], { kind: 'reorder', baseOrder: ['a', 'b', 'c'], order: ['c', 'a', 'b'] }],
    'd c a',
  ],
  ['the user can put a first entry in order', [[], { kind: 'reorder', baseOrder: [], order: ['b', 'a'] }], 'b a'],
])('%s', (_, change, order) => {
  expect(applyPinnedMutation(...change).join(' ')).toBe(order)
})

test('what two windows hide at once is hidden, told to all, and there after a restart', async () => {
  // Both requests start before either has ended. If both worked from the list as it was at the
  // start, the later write would drop the other's key. The two spellings also show that a trailing
  // slash goes and a missing local: prefix is added.
  await Promise.all(['/work/a/', 'local:/work/b'].map((key) => app.ask(sidebarSettings.setProjectHidden, key, true)))
  await app.ask(sidebarSettings.applySidebarProjectOrder, { projectOrder: 'custom', manualProjectOrder: ['/work/c'] })
  const expected = { hiddenProjectKeys: ['local:/work/a', 'local:/work/b'], manualProjectOrder: ['local:/work/c'] }
  // A push carries the whole settings, so the last one must hold the result of all three requests.
  expect(app.told<SidebarSettings>(sidebarSettings.onChanged.name).at(-1)).toMatchObject(expected)
  expect(await app.ask(sidebarSettings.loadSnapshot)).toMatchObject({ ...expected, projectOrder: 'custom' })
  // The cast gets an unknown kind past the type checker, so that the check at run time has to
  // refuse it.
  await expect(app.ask(sidebarSettings.savePinnedOrder, { kind: 'drop' } as never)).rejects.toThrow('INVALID_PARAMS')
})

test('a project has one name, whichever way its path is written', async () => {
  const { list, set } = localDb.projectAliases
  await app.ask(set, { projectKey: 'C:\\Code\\Web', alias: ' Shop ' })
  // Same project as above, with other slashes and another case, so this replaces Shop instead of
  // adding a second name. The run of two spaces inside the name shrinks to one.
  await app.ask(set, { projectKey: 'local:c:/code/web', alias: 'The  shop' })
  await app.ask(set, { projectKey: '/work/a', alias: 'A' })
  expect((await app.ask(list)).map(({ alias }) => alias).sort()).toEqual(['A', 'The shop'])
  // A name of nothing but blanks takes the alias away and answers null.
  expect(await app.ask(set, { projectKey: 'C:/CODE/WEB/', alias: ' ' })).toBeNull()
  expect((await app.ask(list)).map(({ alias }) => alias)).toEqual(['A'])
})

test('tags are made, given to many sessions, put in order and deleted; a stale change is refused', async () => {
  // Attaching joins against the sessions table, so these rows must exist first. The id nobody,
  // used below, has no row on purpose.
  for (const id of ['s1', 's2', 's3']) addSession(database.connection, id)
  const run = (command: TaskTagCommand) => app.ask(localDb.taskTags.execute, command)
  const { tags } = await run({ action: 'create', name: 'Later', color: 'pink' })
  // A new tag gets the highest sort order plus one, which makes it the last of the list.
  const later = tags.at(-1)
  if (!later) throw new Error('there is no tag')
  expect(later).toMatchObject({ name: 'Later', nameCustomized: true, revision: 1 })
  // Names are compared without regard to case, so later collides with Later.
  await expect(run({ action: 'create', name: 'later', color: 'red' })).rejects.toThrow('ALREADY_EXISTS')

  // The tag default:red is in the database from the start; the test does not make it.
  const tagIds = [later.id, 'default:red']
  // The answer follows the ids that were asked for, in their order, and gives the unknown session
  // an empty list. The order of the tags within a session is left open.
  expect((await run({ action: 'attach', sessionIds: ['s1', 's2', 'nobody'], tagIds })).sessions).toEqual([
    { sessionId: 's1', tagIds: expect.arrayContaining(tagIds) },
    { sessionId: 's2', tagIds: expect.arrayContaining(tagIds) },
    { sessionId: 'nobody', tagIds: [] },
  ])
  // Leaving out the color keeps it pink, and the revision goes from 1 to 2. The next update still
  // sends 1 and is refused for that.
  const renamed = await run({ action: 'update', tagId: later.id, revision: 1, name: 'Soon' })
  expect(renamed.tags.at(-1)).toMatchObject({ name: 'Soon', color: 'pink', revision: 2 })
  await expect(run({ action: 'update', tagId: later.id, revision: 1, color: 'red' })).rejects.toThrow('CONFLICT')

  const order = renamed.tags.map(({ id }) => id)
  // The new tag stands last, so cutting off the last id and putting it in front moves it: x, y,
  // later becomes later, x, y.
  const wished = [later.id, ...order.slice(0, -1)]
  const ordered = await run({ action: 'reorder', tagIds: wished, expectedOrder: order })
  expect(ordered.tags.map(({ id }) => id)).toEqual(wished)
  // The expected order is the one from before the move, which no longer holds.
  await expect(run({ action: 'reorder', tagIds: order, expectedOrder: order })).rejects.toThrow('CONFLICT')

  const left = await run({ action: 'delete', tagId: later.id })
  // The answer names the sessions that lost the tag, s1 and s2.
  expect(left.sessions).toHaveLength(2)
  // A list covers the sessions that have at least one tag, so s3 and nobody are missing from it.
  expect((await run({ action: 'list' })).sessions).toEqual([
    { sessionId: 's1', tagIds: ['default:red'] },
    { sessionId: 's2', tagIds: ['default:red'] },
  ])
})

test('an agent adds a folder, finds it, names it and brings it back; what is no project is refused', async () => {
  const { createProject, listProjects, renameProject } = projects.registered
  const at = (...parts: string[]) => path.join(folder, ...parts)
  for (const name of ['shop', 'museum', 'dialogues/today']) mkdirSync(at(name), { recursive: true })
  writeFileSync(at('file'), '')
  // The path of this link looks harmless; where it leads shows that it belongs to the dialogues.
  symlinkSync(at('dialogues/today'), at('link'))
  // In turn: a relative path, a folder below .marnu-worktrees, a dialogue folder, a link to one,
  // and a plain file. The worktree folder is not on the disk, yet the answer is INVALID_ARGS, so
  // the path alone rules it out.
  for (const [directory, errorCode] of [
    ['shop', 'INVALID_ARGS'],
    [at('shop/.marnu-worktrees/fix'), 'INVALID_ARGS'],
    [at('dialogues/today'), 'INVALID_ARGS'],
    [at('link'), 'INVALID_ARGS'],
    [at('file'), 'NOT_A_DIRECTORY'],
  ] as const) {
    expect(await createProject(directory)).toMatchObject({ ok: false, errorCode })
  }
  // The folder exists on the disk, but nothing has added it yet, and a name needs a project that
  // is known.
  expect(await renameProject(at('shop'), 'Shop')).toMatchObject({ errorCode: 'NOT_FOUND' })

  await createProject(at('museum'))
  // The project is hidden before it is added, so that the next call has to bring it back as well
  // as register it.
  await app.ask(sidebarSettings.setProjectHidden, at('shop'), true)
  expect(await createProject(`${at('shop')}/`)).toEqual({ ok: true, workingDir: at('shop') })
  // The sidebar shows both until the user removes one, which comes back as it was.
  const keys = [`local:${at('shop')}`, `local:${at('museum')}`]
  const told = () => app.told<SidebarSettings>(sidebarSettings.onChanged.name).at(-1)
  expect(told()).toMatchObject({ registeredProjectKeys: keys, hiddenProjectKeys: [] })
  await app.ask(sidebarSettings.setProjectHidden, at('museum'), true)
  // Hiding leaves the key among the registered ones; a hidden project is in both lists.
  expect(told()).toMatchObject({ registeredProjectKeys: keys, hiddenProjectKeys: keys.slice(1) })
  expect(await renameProject(at('shop'), 'The shop')).toMatchObject({ alias: 'The shop' })
  // The museum is hidden and left out before counting, so the total is 1 and no further page
  // follows.
  expect(await listProjects({ includeHidden: false, offset: 0, limit: 1 })).toMatchObject({
    projects: [{ workingDir: at('shop'), directoryName: 'shop', alias: 'The shop', exists: true }],
    total: 1,
    nextOffset: undefined,
  })
  // With both counted, the page from 0 with limit 1 ends before the total of 2, so the next one
  // starts at 1.
  expect(await listProjects({ includeHidden: true, offset: 0, limit: 1 })).toMatchObject({ total: 2, nextOffset: 1 })
})

test('folders that are one project are found, through links on the way to them, too', async () => {
  const at = (...parts: string[]) => path.join(folder, ...parts)
  mkdirSync(at('disk/shop'), { recursive: true })
  mkdirSync(at('disk/museum'))
  symlinkSync(at('disk'), at('work'))
  symlinkSync(at('disk/shop'), at('my-shop'))
  // The first three lead to one folder on the disk. The museum is known by a single path and the
  // last one does not exist, so neither forms a group.
  for (const known of ['disk/shop', 'work/shop', 'my-shop', 'work/museum', 'gone']) {
    await database.client.exec('INSERT INTO recent_workdirs (path, last_used_at) VALUES (?, 1)', [at(known)])
  }
  const keys = ['my-shop', 'work/shop', 'disk/shop'].map((name) => `local:${at(name)}`)
  expect(await app.ask(localDb.recentWorkdirs.listLinked)).toEqual([keys])
})

test('agents are pointed to what a project says about itself, soon after it is written', async () => {
  let now = 0
  // The clock is passed in, so the test can let a minute go by without waiting.
  const { tryInjectProjectContext: read } = createProjectKnowledge(() => now, silentLogger)
  expect(await read(folder)).toEqual({ injected: false, reason: 'no-toc-file' })
  mkdirSync(path.join(folder, '.marnu/knowledge'), { recursive: true })
  writeFileSync(path.join(folder, '.marnu/knowledge/TOC.md'), '# The shop')
  // The file is there now, but no time has passed since the first read, so the earlier answer
  // still stands.
  expect(await read(folder)).toMatchObject({ injected: false })
  now += 60_000
  const told = await read(folder)
  // The content says where the file lies; what is written in it stays out.
  expect(told.injected && told.content).toMatch(/available at \.marnu\/knowledge\/TOC\.md\./)
  expect(told).not.toMatchObject({ content: expect.stringContaining('The shop') })
  // Nobody would ever write into it.
  rmSync(path.join(folder, '.marnu/knowledge/TOC.md'))
  // Opening a named pipe to read waits for a writer. A read that did not look at the kind of the
  // entry first would hang here until the test ran out of time.
  execFileSync('mkfifo', [path.join(folder, '.marnu/knowledge/TOC.md')])
  now += 60_000
  expect(await read(folder)).toMatchObject({ injected: false })
})

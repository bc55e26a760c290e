/*
 * Checks groupSessions as a pure function: rows and an arrangement go in, and the groups are
 * flattened to short strings, so that one comparison covers their order, names and sessions. The
 * cases go from plain activity through the user's own order, registered projects and linked
 * folders to several computers. Ids are single letters, which makes it easy to see where a row
 * went.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { groupSessions } from './groupSessions'

/**
 * Nothing is arranged here, so groups follow their first session. Later tests spread this and
 * replace only what they are about.
 */
const arranged = {
  aliases: new Map<string, string>(),
  pinnedOrder: [],
  registeredProjectKeys: [],
  hiddenProjectKeys: [],
  projectOrder: 'activity',
  manualProjectOrder: [],
  linkedProjects: [],
} as const

/**
 * Holds just enough of a row for grouping, hence the cast. A row is an unpinned session of a
 * project unless the test says otherwise.
 */
const session = (id: string, workingDir: string, more: Partial<SessionRow> = {}) =>
  ({ id, workingDir, workspaceKind: 'project', pinnedAt: null, ...more }) as SessionRow

// A slash at the end and a worktree below the folder make no new project: a, d and j stand
// together. The dialogues come second because b is the second row.
test('sessions stand with their folder, the newest group first', () => {
  const groups = groupSessions(
    [
      session('a', '/home/ada/work/api'),
      session('b', '/home/ada/.marnu/talk-1', { workspaceKind: 'dialogue' }),
      session('c', '/srv/play/api/'),
      session('d', '/home/ada/work/api/'),
      session('e', 'C:\\code\\web'),
      session('f', '/home/ada/.marnu/talk-2', { workspaceKind: 'dialogue' }),
      session('g', '/srv/play/api', { pinnedAt: '2026-01-01T00:00:00.000Z' }),
      session('h', '/'),
      session('j', '/home/ada/work/api/.marnu-worktrees/fix'),
      session('i', '/', { pinnedAt: '2026-01-02T00:00:00.000Z' }),
    ],
    arranged,
  )
  // Both pinned sessions lack a place in the user's order, so the later pin, i, comes first. They
  // are missing from their folders: play/api keeps only c. The two api folders need their parent
  // to be told apart, web doesn't.
  expect(groups.map(({ kind, name, sessions }) => `${kind} ${name}: ${sessions.map(({ id }) => id)}`)).toEqual([
    'pinned : i,g',
    'project work/api: a,d,j',
    'dialogues : b,f',
    'project play/api: c',
    'project web: e',
    'project /: h',
  ])
})

test('the order, the names and the pins of the user count more than activity', () => {
  const rows = [
    session('a', '/work/api'),
    session('b', '/talk', { workspaceKind: 'dialogue' }),
    session('c', 'C:\\Code\\Web'),
    session('d', '/work/new'),
    session('e', '/work/old'),
    session('f', '/work/gone'),
    session('g', 'c:/code/web/'),
    session('h', '/work/top'),
    session('i', '/x', { pinnedAt: '2026-01-01T00:00:00.000Z' }),
    session('j', '/x', { pinnedAt: '2026-01-02T00:00:00.000Z' }),
    session('k', '/x', { pinnedAt: '2026-01-03T00:00:00.000Z' }),
  ]
  // Pins of sessions and projects share one order: i has rank 0, top 1 and j 2. k has none and
  // counts as -1, so it stands above them. The key of web is written unlike both of its rows,
  // which must not matter.
  const own = {
    aliases: new Map([['local:/work/old', 'Museum']]),
    pinnedOrder: ['session:i', 'local:/work/top', 'session:j'],
    registeredProjectKeys: [],
    hiddenProjectKeys: ['local:/work/gone'],
    projectOrder: 'custom',
    manualProjectOrder: ['local:/work/old', 'local:C:/code/web', 'local:/work/api'],
    linkedProjects: [],
  } as const
  const groups = groupSessions(rows, own)
  // old, web and api have places 0, 1 and 2; new has none and follows them, and dialogues come
  // last. The hidden project takes f with it.
  expect(groups.map(({ name, kind, sessions }) => `${name || kind}: ${sessions.map(({ id }) => id)}`)).toEqual([
    'pinned: k,i,j',
    'top: h',
    'Museum: e',
    'Web: c,g',
    'api: a',
    'new: d',
    'dialogues: b',
  ])
  // The flat list keeps the order of the rows, also for h of the pinned project. It is drawn from
  // the groups, so f stays hidden here, too.
  const flat = groupSessions(rows, own, { isFlat: true })
  expect(flat.map(({ kind, sessions }) => `${kind}: ${sessions.map(({ id }) => id)}`)).toEqual([
    'pinned: k,i,j',
    'all: a,b,c,d,e,g,h',
  ])
})

test('a registered project stands there without sessions until it is removed, under its own folder only once', () => {
  const own = {
    ...arranged,
    aliases: new Map([['local:/work/museum', 'Museum']]),
    registeredProjectKeys: ['local:/work/museum', 'local:c:/code/web', 'local:/work/gone', 'local:/work/pinned'],
    hiddenProjectKeys: ['local:/work/gone'],
  }
  const rows = [
    session('a', '/work/api'),
    session('b', 'C:\\Code\\Web'),
    session('c', '/work/pinned', { pinnedAt: '2026-01-01T00:00:00.000Z' }),
  ]
  const shown = (...given: Parameters<typeof groupSessions>) =>
    groupSessions(...given).map(({ name, kind, sessions }) => `${name || kind}: ${sessions.map(({ id }) => id)}`)
  // The two that read "pinned" differ: the first is the group of pinned sessions, the last a
  // project folder of that name, empty because its only session is pinned. Web is registered, but
  // found by its session already.
  expect(shown(rows, own)).toEqual(['pinned: c', 'api: a', 'Web: b', 'Museum: ', 'pinned: '])
  // Index 1 is the first place after the pinned sessions. Museum has rank 0 there, while projects
  // without a place come later.
  expect(shown(rows, { ...own, projectOrder: 'custom', manualProjectOrder: ['local:/work/museum'] })[1]).toBe(
    'Museum: ',
  )
  // Projects without sessions add no rows to the flat list.
  expect(shown(rows, own, { isFlat: true })).toEqual(['pinned: c', 'all: a,b'])
})

test('a project to which a link leads stands there once, as the user has opened or arranged it', () => {
  // The worktree of a lies in the folder to which the link leads, and b in the link itself. /disk
  // only contains that folder and has to stay a project of its own.
  const rows = [session('a', '/disk/shop/.marnu-worktrees/fix'), session('b', '/home/ada/shop'), session('c', '/disk')]
  const own = { ...arranged, linkedProjects: [['local:/home/ada/shop', 'local:/disk/shop']] }
  // Compares keys instead of names, since the key tells which of the two folders stands for the
  // project.
  const shown = (change: Partial<typeof own> = {}) =>
    groupSessions(rows, { ...own, ...change }).map(({ key, sessions }) => `${key} ${sessions.map(({ id }) => id)}`)
  expect(shown()).toEqual(['local:/home/ada/shop a,b', 'local:/disk c'])
  // A name given to the other folder makes its key the one of the group, which still holds both
  // sessions.
  expect(shown({ aliases: new Map([['local:/disk/shop', 'Shop']]) })).toEqual(['local:/disk/shop a,b', 'local:/disk c'])
})

test('the same folder on another computer is another project', () => {
  const rows = [
    session('a', '/work/api'),
    session('b', '/work/api'),
    session('c', '/talk', { workspaceKind: 'dialogue' }),
    session('d', '/talk', { workspaceKind: 'dialogue' }),
  ]
  const laptop = { deviceId: 'laptop', name: 'Laptop', isOnline: true }
  const computerOf = (id: string) => (id === 'b' || id === 'd' ? laptop : undefined)
  // The alias belongs to the key of the laptop, so the local api keeps its name. Empty names and
  // missing computers are filtered out, which is why the local dialogues read just "dialogues c".
  const show = (options: object) =>
    groupSessions(rows, { ...arranged, aliases: new Map([['device:laptop:/work/api', 'Museum']]) }, options).map(
      ({ kind, name, computer, sessions }) =>
        [kind, name, computer?.name, sessions.map(({ id }) => id)].filter(Boolean).join(' '),
    )
  expect(show({ computerOf })).toEqual([
    'project api a',
    'project Museum Laptop b',
    'dialogues c',
    'dialogues Laptop d',
  ])
  // Dialogues join the other sessions of their computer. The local group has no name and therefore
  // sorts first; "Laptop" appears twice because the group and its computer both bear it.
  expect(show({ computerOf, isByComputer: true })).toEqual(['computer a,c', 'computer Laptop Laptop b,d'])
})

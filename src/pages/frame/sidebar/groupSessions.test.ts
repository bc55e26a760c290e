import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { groupSessions } from './groupSessions'

const session = (id: string, workingDir: string, more: Partial<SessionRow> = {}) =>
  ({ id, workingDir, workspaceKind: 'project', pinnedAt: null, ...more }) as SessionRow

test('sessions stand with their folder, the newest group first', () => {
  const groups = groupSessions([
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
  ])
  expect(groups.map(({ kind, name, sessions }) => `${kind} ${name}: ${sessions.map(({ id }) => id)}`)).toEqual([
    'pinned : i,g',
    'project work/api: a,d,j',
    'dialogues : b,f',
    'project play/api: c',
    'project web: e',
    'project /: h',
  ])
})

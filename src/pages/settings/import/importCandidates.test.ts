/*
 * Checks how past sessions are grouped and filtered before an import, on one shared set of five
 * candidates. The set mixes two sessions of one project, a dialogue, a session without a folder
 * and one whose date cannot be read. Neither function changes its input, so both tests can use the
 * same array.
 */
import type { PastSession } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { filterCandidates, groupImportCandidates, NO_FILTER } from './importCandidates'

/**
 * A null hour gives text that no date parser reads, which stands for a session without a usable
 * time.
 */
const candidate = (key: string, projectDir: string, hour: number | null, more: Partial<PastSession> = {}) =>
  ({
    key,
    projectDir,
    agent: 'codex',
    title: key,
    sidebarBucket: 'project',
    updatedAt: hour === null ? 'some day' : new Date(Date.UTC(2026, 4, 1, hour)).toISOString(),
    sessionId: null,
    hasNews: false,
    ...more,
  }) satisfies PastSession

const candidates = [
  candidate('early', '/work/site', 10),
  candidate('undated', '/work/other', null),
  candidate('alone', '/home/me', 11, { sidebarBucket: 'dialogue', agent: 'claude-code' }),
  candidate('nowhere', '', 9),
  candidate('late', '/work/site/.marnu-worktrees/one', 12),
]

test('projects stand together at the place of their newest conversation, everything else by itself', () => {
  // The newest item places a group: 12 for the project, 11 and 9 for the two single ones, and 0
  // for the unreadable date.
  const groups = groupImportCandidates(candidates)
  expect(groups.map(({ type, items }) => [type, ...items.map(({ key }) => key)])).toEqual([
    ['project', 'late', 'early'],
    ['dialogue', 'alone'],
    ['dialogue', 'nowhere'],
    ['project', 'undated'],
  ])
})

// Words may match in different places: `late` is found in the title and `work` in the folder. A
// blank query holds no words and leaves everything.
test.each([
  [{ source: 'claude' }, ['alone']],
  [{ placement: 'project', query: 'SITE' }, ['early', 'late']],
  [{ query: 'work late' }, ['late']],
  [{ query: '  ' }, ['early', 'undated', 'alone', 'nowhere', 'late']],
] as const)('%j leaves %j', (filter, keys) => {
  expect(filterCandidates(candidates, { ...NO_FILTER, ...filter }).map(({ key }) => key)).toEqual(keys)
})

/*
 * Checks which path comes first for a query over one small listing, from initials and parts of
 * names to an empty query and one without matches.
 */
import { expect, test } from 'vitest'
import { createFileFinder } from './fileMatches'

/**
 * The forty files named User.ts outnumber the 30 matches kept, so the deeper user.ts must rank
 * ahead of them.
 */
const find = createFileFinder([
  'README.md',
  'package.json',
  'docs/readers.txt',
  'packages/api/src/a.ts',
  'src/pages/MentionMenu.tsx',
  ...Array.from({ length: 40 }, (_, at) => `src/entity${at}/User.ts`),
  'test/functional/sources/user.ts',
])

test.each([
  { query: 'apia', first: 'packages/api/src/a.ts' },
  { query: 'read', first: 'README.md' },
  { query: 'menmenu', first: 'src/pages/MentionMenu.tsx' },
  { query: 'api', first: 'packages/api/' },
  { query: 'user.ts', first: 'test/functional/sources/user.ts' },
  { query: 'entity7 User.ts', first: 'src/entity7/User.ts' },
  { query: '', first: 'README.md' },
  { query: 'john', first: undefined },
])('"$query" finds $first first', ({ query, first }) => {
  expect(find(query)[0]?.path).toBe(first)
})

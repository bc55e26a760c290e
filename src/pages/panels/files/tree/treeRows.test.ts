/*
 * Checks the flat row list, above all where the row of an entry that is still being named appears.
 */
import { expect, test } from 'vitest'
import { treeRows } from './treeRows'

test('a new entry stands first in its folder, also in a closed one', () => {
  const entries = new Map([
    [
      '',
      [
        { relPath: 'lib', type: 'directory' as const },
        { relPath: 'src', type: 'directory' as const },
      ],
    ],
    ['src', [{ relPath: 'src/a', type: 'file' as const }]],
  ])
  // Writes each row as its depth and key; a null parentRel means that nothing is being named.
  const rows = (expanded: readonly string[], parentRel: string | null) =>
    treeRows({ entries, expanded: new Set(expanded) }, parentRel === null ? null : { parentRel, type: 'file' }).map(
      ({ key, depth }) => `${depth} ${key}`,
    )
  expect(rows(['', 'src'], null)).toEqual(['0 lib', '0 src', '1 src/a'])
  expect(rows([''], '')).toEqual(['0 /new', '0 lib', '0 src'])
  expect(rows(['', 'src'], 'src')).toEqual(['0 lib', '0 src', '1 /new', '1 src/a'])
  // The folder lib is closed and has no listing at all, yet the new row still appears one level
  // below it.
  expect(rows([''], 'lib')).toEqual(['0 lib', '1 /new', '0 src'])
})

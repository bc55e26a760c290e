/*
 * Checks which paths findNames returns for a query and in what order.
 */
import { expect, test } from 'vitest'
import { findNames } from './findNames'

/**
 * For "tide", Tide.ts and src/tide.ts match equally well, so the shorter path comes first.
 */
const files = ['src/tide.ts', 'src/tideTable.tsx', 'docs/high-tide.md', 'tide/other.txt', 'src/app.ts', 'Tide.ts']

test.each([
  ['tide', ['Tide.ts', 'src/tide.ts', 'src/tideTable.tsx', 'docs/high-tide.md', 'tide/other.txt']],
  ['TIDE src', ['src/tide.ts', 'src/tideTable.tsx']],
  ['tdtb', ['src/tideTable.tsx']],
  ['tide.ts', ['src/tide.ts', 'Tide.ts', 'src/tideTable.tsx']],
  ['  ', []],
  ['nothing', []],
])('%j finds %j', (query, expected) => expect(findNames(files, query, 10)).toEqual(expected))

import { expect, test } from 'vitest'
import { findNames } from './findNames'

const files = ['src/tide.ts', 'src/tideTable.tsx', 'docs/high-tide.md', 'tide/other.txt', 'src/app.ts']

test.each([
  ['tide', ['src/tide.ts', 'src/tideTable.tsx', 'docs/high-tide.md', 'tide/other.txt']],
  ['TIDE src', ['src/tide.ts', 'src/tideTable.tsx']],
  ['tdtb', ['src/tideTable.tsx']],
  ['  ', []],
  ['nothing', []],
])('%j finds %j', (query, expected) => expect(findNames(files, query, 10)).toEqual(expected))

import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { readPath } from './readPath'
import { createSessionFinder } from './sessionMatches'

test.each([
  ['/work/app/src/a b.ts', 'src/a b.ts'],
  [' "/work/app/src/"\n', 'src'],
  ['/work/app', undefined],
  ['/work/apple/a.ts', undefined],
  ['/work/app/../secret', undefined],
  ['see /work/app/a.ts', undefined],
  ['/work/app/a.ts\n/work/app/b.ts', undefined],
])('a pasted %j leads to %j', (text, path) => {
  expect(readPath(text, '/work/app/')).toBe(path)
})

test('on Windows a path is written in many ways', () => {
  expect(readPath('c:/Work/App\\src\\a.ts', 'C:\\work\\app')).toBe('src/a.ts')
})

test.each([
  ['', ['Fix the parser', 'Launch words', 'Untitled']],
  ['pars', ['Fix the parser']],
  ['fixp', ['Fix the parser']],
  ['words', ['Launch words']],
  ['hrp', []],
])('%j finds the sessions %j, without the own one and those that nobody has used', (query, titles) => {
  const named = (title: string | null, more: object = {}) => ({ id: `${title}`, title, workingDir: '/w', ...more })
  const used = { lastUserSendAt: '2026-01-01T00:00:00Z' }
  const rows = [
    named('Own parser', used),
    named('Fix the parser', used),
    named('Launch words', { messageCount: 2 }),
    named('New parser', { lastUserSendAt: null, messageCount: 0 }),
    named(null, used),
  ] as unknown as readonly SessionRow[]
  const find = createSessionFinder({ rows, ownId: 'Own parser', untitled: 'Untitled' })
  expect(find(query).map(({ label }) => label)).toEqual(titles)
})

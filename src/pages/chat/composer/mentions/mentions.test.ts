/*
 * Pins down how typed or pasted text turns into something a message can name. Pasted text goes
 * through readPath with a fixed folder, typed queries go to finders built from hand-made rows and
 * a small catalog, and references are turned into mentions and back. The tables hold inputs beside
 * expected results, so an edge case is one more row.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { mentionOf, referenceOf } from '../editor/linkedMentions'
import { readPath } from './readPath'
import { createSessionFinder } from './sessionMatches'
import { createWindowFinder } from './windowMatches'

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
  // The id is made from the title, so 'Own parser' below serves as ownId too.
  const named = (title: string | null, more: object = {}) => ({ id: `${title}`, title, workingDir: '/w', ...more })
  const used = { lastUserSendAt: '2026-01-01T00:00:00Z' }
  // 'Launch words' counts as used through its messageCount alone. 'New parser' has neither a send
  // time nor messages, so it is left out even though 'pars' would fit it.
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

test('open pages and windows can be named, a page that a browser shows as well only once', () => {
  const window = (windowId: number, appName: string, title: string) => ({ windowId, pid: 7, appName, title })
  const find = createWindowFinder({
    browserTabs: [{ tabId: 't1', title: 'Weather', url: 'https://weather.example/' }],
    desktopWindows: [
      window(1, 'Firefox', 'Weather — Mozilla Firefox'),
      window(2, 'Firefox', 'News — Mozilla Firefox'),
      window(3, 'Notes', 'Weather'),
    ],
  })
  // Without its browser name the first window is titled 'weather', like the tab, and goes. Notes
  // has that title too but is no browser, so it stays.
  expect(find('').map(({ detail, label }) => `${detail}: ${label}`)).toEqual([
    'https://weather.example/: Weather',
    'Firefox: News — Mozilla Firefox',
    'Notes: Weather',
  ])
  expect(find('notes').map(({ kind }) => kind)).toEqual(['desktop-window'])
  expect(find('xyz')).toEqual([])
})

test.each([
  { kind: 'browser-tab', tabId: 'a b/c', url: 'https://example.com/?q=1&r=ä#x', title: 'Shop' },
  { kind: 'desktop-window', pid: 7, windowId: 0, appName: 'Notes & more?', title: 'To do' },
  { kind: 'session', sessionId: 's 1', title: 'Fix it' },
] as const)('a message that comes back names the same $kind', (reference) => {
  const range = { start: 0, end: 1 }
  const mention = mentionOf({ ...reference, ...range })
  // A mention has no title or range of its own here: the title returns as the label, the range as
  // the second argument. The ids with spaces, slashes and a zero must survive the href.
  expect(mention && referenceOf({ ...mention, label: reference.title }, range)).toEqual({ ...reference, ...range })
})

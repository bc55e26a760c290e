/*
 * Checks the search on a small index of made-up texts: the order of results, both languages,
 * aliases, blank queries and entries hidden by the platform.
 */
import type { TextKey } from '@marnu/maker-shared/texts'
import { expect, test } from 'vitest'
import { buildSettingsSearchIndex, searchSettings } from './searchSettings'
import type { SettingsSearchEntry } from './settingEntries'

const texts: Readonly<Record<string, readonly [own: string, english: string]>> = {
  proxy: ['Proxy', 'Proxy'],
  proxySettings: ['Proxy settings', 'Proxy settings'],
  port: ['Port', 'Port'],
  log: ['Debug  log', 'Debug log'],
  theme: ['外观主题', 'Theme'],
  network: ['网络', 'Network'],
}
/**
 * The cast is needed because these short keys are no real text keys.
 */
const entry = (titleKey: string, more = {}) => ({ tab: 'general', titleKey, ...more }) as unknown as SettingsSearchEntry
/**
 * The entry on the tab 'about' has no title in the map, so it is dropped and 'Proxy' is found
 * once.
 */
const documents = (context?: { platform: 'linux' | 'win32' }) =>
  buildSettingsSearchIndex(
    [
      entry('port', { sectionKey: 'proxy' }),
      entry('proxySettings'),
      entry('proxy'),
      entry('log', { isVisible: ({ platform }: { platform: string }) => platform === 'linux' }),
      entry('theme', { aliases: ['dark'] }),
      { ...entry('proxy'), tab: 'about' },
    ],
    (key, language) => texts[key]?.[language === 'own' ? 0 : 1] ?? '',
    new Map([['general', 'network' as TextKey]]),
    context,
  )

// For 'proxy' the scores are 1100, 800 and 400, which puts 'Port' last although it is listed
// first.
test.each([
  ['proxy', ['Proxy', 'Proxy settings', 'Port']],
  ['log  DEBUG', ['Debug  log']],
  ['主题', ['外观主题']],
  ['theme', ['外观主题']],
  ['dark', ['外观主题']],
  ['nothing', []],
  ['  ', []],
])('%j finds %j', (query, titles) => {
  expect(searchSettings(documents({ platform: 'linux' }), query).map(({ title }) => title)).toEqual(titles)
})

// Without a context an entry that has a condition is hidden too.
test('what this computer has no setting for is not found', () => {
  expect(searchSettings(documents({ platform: 'win32' }), 'debug')).toEqual([])
  expect(searchSettings(documents(), 'debug')).toEqual([])
})

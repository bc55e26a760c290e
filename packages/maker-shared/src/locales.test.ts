/*
 * Checks how system locale tags lead to a supported language and how a tag is normalized.
 */
import { expect, it } from 'vitest'
import { matchSystemLocale, normalizeLocaleTag } from './locales'

// "zh-Hant-CN" gives "zh-TW" because the script outranks the region.
it.each([
  ['zh_HK.UTF-8', 'zh-TW'],
  ['zh-Hans-HK', 'zh-CN'],
  ['zh-Hant-CN', 'zh-TW'],
  ['zh', 'zh-CN'],
  ['zh-SG', 'zh-CN'],
  ['en_US.UTF-8', 'en'],
  ['ja-JP', 'ja'],
  ['fr-FR', undefined],
  ['C', undefined],
  ['', undefined],
])('matches the system locale %s to %s', (tag, expected) => {
  expect(matchSystemLocale(tag)).toBe(expected)
})

it('normalizes a tag', () => {
  expect(normalizeLocaleTag(' ZH_cn.UTF-8 ')).toBe('zh-CN')
})

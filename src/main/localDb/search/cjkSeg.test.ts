import { expect, test } from 'vitest'
import { cjkSeg, cjkSegAligned } from './cjkSeg'

test.each([
  [null, null],
  ['', ''],
  [42, '42'],
  ['你好world', '你 好 world'],
  ['abc中文123', 'abc 中 文 123'],
  ['中文，测试', '中文，测试'.replace('中文', '中 文').replace('测试', '测 试')],
  // The mark stays with its letter, the space follows it.
  ['e\u0301中', 'e\u0301 中'],
  ['a\u{20000}\u{20001}', 'a \u{20000} \u{20001}'],
])('%j is indexed as %j', (text, segmented) => expect(cjkSeg(text)).toBe(segmented))

test('a place in the segmented text leads back to the original, also beyond the first Unicode plane', () => {
  for (const han of ['中', '\u{20000}']) {
    const aligned = cjkSegAligned(`a${han}`)
    expect(aligned?.segChars).toEqual(['a', ' ', han])
    expect([...(aligned?.segToOrig ?? [])]).toEqual([0, -1, 1])
  }
})

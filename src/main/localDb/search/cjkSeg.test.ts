import { expect, test } from 'vitest'
import { cjkSeg } from './cjkSeg'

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

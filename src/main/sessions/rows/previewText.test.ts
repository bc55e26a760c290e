import { expect, test } from 'vitest'
import { extractMessagePreview, markdownPreviewText, titleFromMessage } from './previewText'

test.each([
  ['a **strong** word and `code`', 'a strong word and code'],
  ['# Heading\nThe text', 'Heading The text'],
  ['![a cat](http://x/cat.png) and [a link](http://x "title")', 'a cat and a link'],
  ['- [x] done\n- *next*\n> quoted', 'done next quoted'],
  ['```ts\nconst a = b * c * d\n```', 'const a = b * c * d'],
  ['snake_case_name and __init__ stay readable', 'snake_case_name and init stay readable'],
])('the preview of %j', (markdown, text) => {
  expect(markdownPreviewText(markdown)).toBe(text)
})

test.each([
  ['\n\n  fix   the build  \nmore', 'fix the build'],
  ['「修复登录页面」', '修复登录页面'],
  [
    'Please look into why the integration tests of the payment service fail on Mondays',
    'Please look into why the integration tests of the payment',
  ],
  ['修'.repeat(80), '修'.repeat(60)],
  [`${'a'.repeat(59)}😀 b`, 'a'.repeat(59)],
  ['   ', ''],
])('the title of %j', (text, title) => {
  expect(titleFromMessage(JSON.stringify({ text }))).toBe(title)
})

test('what the user refers to is none of his words, and names a message without any', () => {
  const tab = { kind: 'browser-tab', tabId: 't', url: 'https://a.test', title: 'The docs', start: 0, end: 4 }
  const asks = JSON.stringify({ text: '@tab what is this?', agentReferences: [tab] })
  expect([titleFromMessage(asks), extractMessagePreview(asks, 'user')]).toEqual(['what is this?', 'what is this?'])
  const only = JSON.stringify({ text: '@tab', agentReferences: [tab] })
  expect([titleFromMessage(only), extractMessagePreview(only, 'user')]).toEqual(['The docs', 'The docs'])
})

test('a message that holds only a file is named after it', () => {
  expect(titleFromMessage(JSON.stringify({ text: '', images: [], files: [{ path: '/a', name: 'plan.md' }] }))).toBe(
    'plan.md',
  )
})

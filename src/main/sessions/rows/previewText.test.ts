/*
 * Feeds stored message texts to the preview and the title and compares the single line that comes
 * out. What a user wrote goes in as JSON with a `text` and, where needed, references, pasted
 * ranges or files, because both functions read that stored form; an answer of the agent goes in as
 * bare Markdown. The preview is awaited since it loads its Markdown reader on demand, while the
 * title comes back at once.
 */
import { encodeQuote } from '@marnu/maker-shared/userTextParts'
import { COMMENTS_HEADING } from '@marnu/maker-shared/webBrowserView'
import { expect, test } from 'vitest'
import { extractMessagePreview, titleFromMessage } from './previewText'

test.each([
  ['a **strong** word and `code`', 'a strong word and code'],
  ['# Heading\nThe text', 'Heading The text'],
  ['![a cat](http://x/cat.png) and [a link](http://x/a_(b) "title")', 'a cat and a link'],
  ['- [x] done\n- *next*\n> quoted', 'done next quoted'],
  ['```ts\nconst a = b * c * d\n```', 'const a = b * c * d'],
  [
    '`__init__.py` runs twice; `src/**/*.ts` & snake_case_name',
    '__init__.py runs twice; src/**/*.ts & snake_case_name',
  ],
  ['| File | Lines |\n| --- | --- |\n| a.ts | 3 |', 'File Lines a.ts 3'],
  ['It is <b>done</b> &amp; tested', 'It is done & tested'],
  ['这是**重点**内容', '这是重点内容'],
  [
    'Add __init__.py, call __init__ and look at src/__tests__/a.ts',
    'Add __init__.py, call __init__ and look at src/__tests__/a.ts',
  ],
  ['From src/**/*.ts to lib/**/*.ts there are 2*3*4', 'From src/**/*.ts to lib/**/*.ts there are 2*3*4'],
  ['__Note__: it is _very_ good. **Yes**/**No**, **/etc/hosts**', 'Note: it is very good. Yes/No, /etc/hosts'],
])('the preview of the answer %j', async (markdown, text) => {
  expect(await extractMessagePreview(markdown, 'assistant')).toBe(text)
})

test.each(['>', '*', '[', '`', '<', '- ', '|', '&', '![', '1. ', '> - ', '*a_'])(
  '%j again and again is read at once',
  async (mark) => {
    // The text is 100,000 marks or more, but only its first 1000 characters reach the Markdown
    // reader. The limit therefore fails when that cut is lost, or when the reader gets slow on
    // nested or unclosed marks.
    const begin = performance.now()
    await extractMessagePreview(mark.repeat(100_000), 'assistant')
    expect(performance.now() - begin).toBeLessThan(2000)
  },
)

// A title has at most 60 units, the ellipsis included, so 80 equal signs give 59 and the ellipsis.
// The long English sentence is cut after 59 units, inside "service", and goes back to the blank at
// 57. With 58 letters and an emoji the cut would split the emoji, so it falls at 58.
test.each([
  ['\n\n  fix   the build  \nmore', 'fix the build'],
  ['「修复登录页面」', '修复登录页面'],
  ['## Why does __init__.py import twice?', 'Why does __init__.py import twice?'],
  ['Move src/**/*.ts to lib/**/*.ts & <T> to `U`', 'Move src/**/*.ts to lib/**/*.ts & <T> to `U`'],
  ['```ts\nconst a = 1\n```', 'const a = 1'],
  ['---\nname: x', '---'],
  [
    'Please look into why the integration tests of the payment service fail on Mondays',
    'Please look into why the integration tests of the payment…',
  ],
  ['修'.repeat(80), `${'修'.repeat(59)}…`],
  [`${'a'.repeat(58)}😀 b`, `${'a'.repeat(58)}…`],
  ['   ', ''],
])('the title of %j', (text, title) => {
  expect(titleFromMessage(JSON.stringify({ text }))).toBe(title)
})

test('a message that only says what is wrong on a page is called by the first of that', () => {
  const remark = encodeQuote('1. The price is hard to read\nPage: https://shop.test/', false)
  const text = `${COMMENTS_HEADING}${remark}${encodeQuote('2. And this\nPage: https://shop.test/', false)}`
  // `quotesEncoded` tells the reader of the content that the remarks in the text are encoded
  // quotes.
  const titleOf = (said: string) => titleFromMessage(JSON.stringify({ text: said, quotesEncoded: true }))
  expect(titleOf(text)).toBe('The price is hard to read')
  // The heading is removed only at the very beginning of the text, so a typed line before it
  // becomes the title.
  expect(titleOf(`Mend the shop\n${text}`)).toBe('Mend the shop')
})

test('what the user refers to is none of his words, and names a message without any', async () => {
  const tab = { kind: 'browser-tab', tabId: 't', url: 'https://a.test', title: 'The docs', start: 0, end: 4 }
  const asks = JSON.stringify({ text: '@tab what is this?', agentReferences: [tab] })
  expect([titleFromMessage(asks), await extractMessagePreview(asks, 'user')]).toEqual([
    'what is this?',
    'what is this?',
  ])
  const only = JSON.stringify({ text: '@tab', agentReferences: [tab] })
  expect([titleFromMessage(only), await extractMessagePreview(only, 'user')]).toEqual(['The docs', 'The docs'])
})

test('a pasted text names a message only when nothing was typed beside it', () => {
  const novel = 'Chapter 1\nIt was a dark night.'
  const titleOf = (text: string) => {
    const start = text.indexOf(novel)
    // The end is exclusive. When the range covers the whole text no typed words are left, and the
    // first pasted line is used.
    const pastedTextRanges = [{ start, end: start + novel.length, display: 'Pasted' }]
    return titleFromMessage(JSON.stringify({ text, pastedTextRanges }))
  }
  expect([titleOf(`${novel}\n\nSum this up`), titleOf(novel)]).toEqual(['Sum this up', 'Chapter 1'])
})

test('a message that holds only a file is named after it', () => {
  expect(titleFromMessage(JSON.stringify({ text: '', images: [], files: [{ path: '/a', name: 'plan.md' }] }))).toBe(
    'plan.md',
  )
})

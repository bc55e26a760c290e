/*
 * Checks how links, inline code and plain messages are read as places, addresses and file names.
 * Most tests are tables of an input and its expected reading; those that split a text also join
 * the pieces again, to show that no character was lost.
 */
import { expect, test, vi } from 'vitest'

// Static imports run before the body of a module, so code that reads these globals while loading
// would not find them. That is why the tested modules are imported dynamically below.
vi.stubGlobal('window', { hostBridge: {} })
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
const { classifyInlineCodeReference, classifyLinkTarget, parseLinkLocation, parsePathLocation, resolveLocalPath } =
  await import('./markdownLinks')
const { autolinkText } = await import('./autolink')
const { splitFileNames } = await import('./splitFileNames')

// Lines count from 1 and a range may not run backwards, so ":0" and ":20-10" leave the whole
// reference as the path. The port in the web address is no line, because the scheme is recognised
// first.
test.each([
  ['src/a.ts:12', { href: 'src/a.ts', line: 12 }],
  ['src/a.ts:12:3', { href: 'src/a.ts', line: 12, column: 3 }],
  ['src/a.ts:10-20', { href: 'src/a.ts', line: 10 }],
  ['src/a.ts:20-10', { href: 'src/a.ts:20-10' }],
  ['src/a.ts:0', { href: 'src/a.ts:0' }],
  ['a.ts:7', { href: 'a.ts', line: 7 }],
  ['C:\\src\\a.ts:7', { href: 'C:\\src\\a.ts', line: 7 }],
  ['http://localhost:3000', { href: 'http://localhost:3000' }],
])('the place in %s', (reference, expected) => {
  expect(parsePathLocation(reference)).toEqual(expected)
})

test.each([
  ['src/a.ts#L12-L20', { href: 'src/a.ts', line: 12 }],
  ['docs/guide.md#install%20it', { href: 'docs/guide.md', heading: 'install it' }],
  ['guide.md', { href: 'guide.md' }],
])('the place that the link %s names', (href, expected) => {
  expect(parseLinkLocation(href)).toEqual(expected)
})

// A scheme needs at least two characters before its colon, so the "C" of a drive is none and the
// ending ".glb" decides.
test.each([
  ['https://example.com/a.ts', 'external'],
  ['javascript:alert(1)', 'external'],
  ['vscode://file/a.ts', 'external'],
  ['#part', 'external'],
  ['docs/', 'directory'],
  ['file:///a/b.png', 'image-local'],
  ['src/a.ts', 'text-local'],
  ['C:\\a\\b.glb', 'model-local'],
])('%s leads to something %s', (address, expected) => {
  expect(classifyLinkTarget(address)).toBe(expected)
})

test('inline code is looked up only when it can name a file or folder', () => {
  const isReference = (code: string) => classifyInlineCodeReference(code) !== undefined
  // "Q3 report.pdf" may hold a blank because its ending is known. In "ls src/pages" the blank
  // rules out a way through folders, and "pages" is no known file name.
  const references = ['src/a.ts:3', 'Makefile', 'src/pages/', 'bin/tool', 'Q3 report.pdf', '/tmp/a.png']
  const others = [' a.ts', 'a.b()', 'npm test', 'x.unknownkind', 'ls src/pages', 'https://a.b/c.ts', 'src/*.ts']
  expect([...references, ...others].filter(isReference)).toEqual(references)
  expect(resolveLocalPath('../b/./c%20d.ts', '/work/a/')).toBe('/work/b/c d.ts')
})

test.each([
  ['(see https://a.org/x)', 'https://a.org/x'],
  ['https://a.org/x_(y), then', 'https://a.org/x_(y)'],
  ['看 https://a.org/文档。好', 'https://a.org/文档'],
  ['**https://a.org/x**', 'https://a.org/x'],
  ['https://a.org/?q=1.', 'https://a.org/?q=1'],
])('the address in %s', (text, expected) => {
  const parts = autolinkText(text)
  expect(parts.filter(({ kind }) => kind === 'link').map((part) => part.text)).toEqual([expected])
  expect(parts.map((part) => part.text).join('')).toBe(text)
})

test('files that the user names are found in a message', () => {
  const text = 'See @src/a.ts, @"my notes.md" and /tmp/a.png. Not a@b.c, @ or 1/2.'
  const pieces = splitFileNames(text)
  // Pieces without a path are plain text and drop out through the empty list.
  expect(pieces.flatMap(({ path }) => path ?? [])).toEqual(['src/a.ts', 'my notes.md', '/tmp/a.png'])
  expect(pieces.map((piece) => piece.text).join('')).toBe(text)
})

/*
 * Checks the trees that Markdown becomes, written as short outlines that can be compared as
 * strings. The first cases cover what is read in a special way, such as HTML, money and addresses
 * beside Chinese text; the later ones cover input that is endless, long or full of footnotes,
 * where the time counts as well as the result.
 */
import type { Nodes } from 'hast'
import { expect, test } from 'vitest'
import { parseMarkdown } from './parseMarkdown'

/** The tree in short: elements as (name …), texts as they are. */
function outline(node: Nodes): string {
  if (node.type === 'text') return node.value
  // Only the blanks at both ends go; line breaks between blocks stay, so the footnote test removes
  // them itself.
  if (node.type === 'root') return node.children.map(outline).join('').trim()
  // Other nodes show as "!" and their type, so raw HTML left in a tree would fail the comparison.
  return node.type === 'element' ? `(${node.tagName} ${node.children.map(outline).join('')})` : `!${node.type}`
}

// In the case about money, "$5 to $" has the form of a formula, but a blank stands before its last
// sign and a digit follows it, so it becomes text again.
test.each([
  ['HTML stays text', 'a <img src=x onerror=alert(1)> b', '(p a <img src=x onerror=alert(1)> b)'],
  ['a block of HTML too', '<script>alert(1)</script>', '(p <script>alert(1)</script>)'],
  ['a line break is one', 'a<br>b', '(p a(br )\nb)'],
  ['comments are left out', 'a <!-- note --> b', '(p a  b)'],
  ['sums of money are no formula', 'from $5 to $10 and $20', '(p from $5 to $10 and $20)'],
  ['a formula is one', 'so $x+1$ holds', '(p so (code x+1) holds)'],
  [
    'an address ends where the Chinese sentence goes on',
    '打开http://localhost:5173/。就能看到**它**。',
    '(p 打开(a http://localhost:5173/)。就能看到(strong 它)。)',
  ],
  ['a named link keeps its address', '[a](https://b.c/。d) <https://b.c/。d>', '(p (a a) (a https://b.c/。d))'],
  ['bold beside Chinese marks', '这是**“重点”**内容', '(p 这是(strong “重点”)内容)'],
])('%s', (_name, source, expected) => {
  expect(outline(parseMarkdown(source))).toBe(expected)
})

test.each([
  ['quotes', '>'.repeat(5000)],
  ['lists', '- '.repeat(5000)],
  ['deep lists', Array.from({ length: 300 }, (_, depth) => `${'  '.repeat(depth)}- a`).join('\n')],
  ['emphasis', '*a '.repeat(5000) + 'b*'.repeat(5000)],
  ['pictures', '![a'.repeat(5000) + '](b)'.repeat(5000)],
  ['links that never close', '[a]('.repeat(40_000)],
  ['ends of brackets', 'a ] '.repeat(40_000)],
  ['ever longer backticks', Array.from({ length: 1000 }, (_, length) => `${'`'.repeat(length + 1)} \\(a`).join(' ')],
  ['words', 'and so on '.repeat(40_000)],
])('%s without end are shown as they were written, at once', (_name, source) => {
  const start = performance.now()
  expect(outline(parseMarkdown(source))).toBe(`(pre (code ${source}))`)
  expect(performance.now() - start).toBeLessThan(1000)
})

test('marks without end on one letter are counted, and what is long for a reason is read', () => {
  // Of 60,000 marks 30 stay, and the other 59,970 are given as a number.
  expect(outline(parseMarkdown(`e${'\u0301'.repeat(60_000)}`))).toBe(`(p e${'\u0301'.repeat(30)}⟦U+0301 × 59970⟧)`)
  const links = Array.from({ length: 2000 }, (_, index) => `[${index}]: https://a.b/${index}`).join('\n')
  // Definitions show nothing by themselves. Had the text been given up as too tangled, it would
  // stand here as code.
  expect(outline(parseMarkdown(links))).toBe('')
  const picture = `![](data:image/png;base64,${'iVBORw0K'.repeat(20_000)})`
  expect(outline(parseMarkdown(picture))).toBe('(p (img ))')
})

test('footnotes are numbered over the whole text, and four times as many take no more than that time', () => {
  // Numbers follow the first mention, so "x" is 1 although it is defined second, and its label
  // matches "X". Inside the fence the same label stays code.
  const text = 'a[^x] b[^2] [c]\n\n[^2]: two\n[^X]: one\n\n    more\n\n```\n[^x]: code\n```\n[c]: https://d.e'
  expect(outline(parseMarkdown(text)).replace(/\n/g, '')).toBe(
    '(p a(sup (a 1)) b(sup (a 2)) (a c))(pre (code [^x]: code))(section (h2 Footnotes)(ol (li (p one)(p more (a ↩)))(li (p two (a ↩)))))',
  )
  const timeFor = (length: number) => {
    const notes = Array.from({ length }, (_, note) => `a[^${note}]\n\n[^${note}]: b`).join('\n\n')
    const start = performance.now()
    parseMarkdown(notes)
    return performance.now() - start
  }
  const few = timeFor(400)
  // Four times the notes take about 4 times as long if the work grows evenly, and about 16 times
  // if it grows with the square. The limit of 10 lies between the two and doesn't depend on the
  // computer's speed.
  expect(timeFor(1600)).toBeLessThan(10 * few)
})

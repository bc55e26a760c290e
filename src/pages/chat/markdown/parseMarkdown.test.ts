/*
 * Checks parsed Markdown through a compact outline, so that a case compares one short string: HTML
 * kept as text, line breaks, comments, money, formulas and bold beside Chinese marks.
 */
import type { Nodes } from 'hast'
import { expect, test } from 'vitest'
import { parseMarkdown } from './parseMarkdown'

/** The tree in short: elements as (name …), texts as they are. */
function outline(node: Nodes): string {
  if (node.type === 'text') return node.value
  if (node.type === 'root') return node.children.map(outline).join('').trim()
  // Other kinds of node show as "!" and their type, so raw HTML left in the tree makes a case fail
  // instead of going unnoticed.
  return node.type === 'element' ? `(${node.tagName} ${node.children.map(outline).join('')})` : `!${node.type}`
}

test.each([
  ['HTML stays text', 'a <img src=x onerror=alert(1)> b', '(p a <img src=x onerror=alert(1)> b)'],
  ['a block of HTML too', '<script>alert(1)</script>', '(p <script>alert(1)</script>)'],
  ['a line break is one', 'a<br>b', '(p a(br )\nb)'],
  ['comments are left out', 'a <!-- note --> b', '(p a  b)'],
  ['sums of money are no formula', 'from $5 to $10 and $20', '(p from $5 to $10 and $20)'],
  ['a formula is one', 'so $x+1$ holds', '(p so (code x+1) holds)'],
  ['bold beside Chinese marks', '这是**“重点”**内容', '(p 这是(strong “重点”)内容)'],
])('%s', (_name, source, expected) => {
  expect(outline(parseMarkdown(source))).toBe(expected)
})

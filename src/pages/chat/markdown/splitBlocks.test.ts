/*
 * Checks that Markdown cut into blocks reads the same as the whole, also when the cutting goes on
 * from an earlier result. The sample has blank lines inside lists, fences and formulas, where no
 * cut may fall.
 */
import type { Nodes } from 'hast'
import { expect, test } from 'vitest'
import { parseMarkdown } from './parseMarkdown'
import { type MarkdownBlock, splitBlocks } from './splitBlocks'

const text = `# Title
Intro with **bold**

1. one

   \`\`\`js
   a

   b
   \`\`\`
2. two

3. three

\`\`\`\`md
\`\`\`

# not a heading

\`\`\`
\`\`\`\`

$$
a

b
$$

Setext
======

> quote

| a | b |
| - | - |
| 1 | 2 |

The end`

/**
 * Positions count from the start of each block, and blank text between blocks is lost when they
 * are parsed apart, so neither is compared.
 */
const withoutPlaces = (node: Nodes): unknown => {
  const { position: _, ...rest } = node as Nodes & { position?: unknown }
  if (!('children' in rest)) return rest
  const children = rest.children.filter((child) => child.type !== 'text' || child.value.trim())
  return { ...rest, children: children.map((child) => withoutPlaces(child as Nodes)) }
}

test('blocks read one by one say the same as the whole text, however it grew', () => {
  let blocks: readonly MarkdownBlock[] = []
  for (let end = 1; end <= text.length; end++) {
    blocks = splitBlocks(text.slice(0, end), blocks)
    expect(blocks).toEqual(splitBlocks(text.slice(0, end)))
  }
  // Without this, a splitter that left everything in one block would pass.
  expect(blocks.length).toBeGreaterThan(6)
  const parts = blocks.flatMap(({ source }) => parseMarkdown(source).children)
  expect(withoutPlaces({ type: 'root', children: parts })).toEqual(withoutPlaces(parseMarkdown(text)))
})

test('a text that was replaced is read anew', () => {
  const before = splitBlocks('a\n\nb\n\nc\n\nd')
  // Of the four old blocks the first two could be kept, but "a" no longer matches at 0, so the
  // split starts over.
  expect(splitBlocks('x\n\nb\n\nc\n\nd\n\ne', before).map(({ source }) => source.trim())).toEqual([
    'x',
    'b',
    'c',
    'd',
    'e',
  ])
})

/*
 * Checks that Markdown cut into blocks and parsed piece by piece gives the same tree as the whole
 * text parsed at once. Link definitions are gathered from the full text first and then put before
 * each block that names them, since a block parsed alone can't see the others. Trees are compared
 * without source positions, which differ for a block that is parsed by itself.
 */
import type { Nodes } from 'hast'
import { expect, test } from 'vitest'
import { parseMarkdown } from './parseMarkdown'
import { linkDefinitions, type MarkdownBlock, splitBlocks, withDefinitions } from './splitBlocks'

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
 * Text nodes of nothing but whitespace are dropped at every depth too, so a difference in blank
 * text between blocks goes unnoticed.
 */
const withoutPlaces = (node: Nodes): unknown => {
  const { position: _, ...rest } = node as Nodes & { position?: unknown }
  if (!('children' in rest)) return rest
  const children = rest.children.filter((child) => child.type !== 'text' || child.value.trim())
  return { ...rest, children: children.map((child) => withoutPlaces(child as Nodes)) }
}

test('blocks read one by one say the same as the whole text, however it grew', () => {
  let blocks: readonly MarkdownBlock[] = []
  // Growing by one character shows every half-written fence, list and heading, and each resumed
  // cut has to equal a fresh one.
  for (let end = 1; end <= text.length; end++) {
    blocks = splitBlocks(text.slice(0, end), blocks)
    expect(blocks).toEqual(splitBlocks(text.slice(0, end)))
  }
  // A text left in one block would pass the comparison below without proving anything.
  expect(blocks.length).toBeGreaterThan(6)
  const parts = blocks.flatMap(({ source }) => parseMarkdown(source).children)
  expect(withoutPlaces({ type: 'root', children: parts })).toEqual(withoutPlaces(parseMarkdown(text)))
})

// The numbered source must yield no definition: more words follow Smith, and they are no quoted
// title.
test.each([
  ['a list right below a line of text', 'Steps:\n1. first\n\n1. second\n\n1. third'],
  ['a comment with an empty line', '<!-- one\n\ntwo -->\n\nthree'],
  [
    'a numbered source, which is no address',
    'As said in [1], it grows.\n\nAnd [1] says more.\n\n[1]: Smith et al., Nature 2020',
  ],
  ['an address in code', 'See [a].\n\n```\n[a]: https://b.c\n```\n\nAnd [a].'],
  ['an address behind a heading', 'See [a].\n\n# Links\n[a]: https://b.c "A title"'],
  ['addresses behind a rule and a comment', '[a] [b]\n\n---\n[a]: https://a.b\n\n<!-- more -->\n[b]: https://b.c'],
  ['an address with the line ends of Windows', 'See [a].\r\n\r\n[a]: https://b.c\r\n'],
])('so do those of %s', (_name, source) => {
  const definitions = linkDefinitions(source)
  const parts = splitBlocks(source).flatMap(
    (block) => parseMarkdown(withDefinitions(block.source, definitions)).children,
  )
  expect(withoutPlaces({ type: 'root', children: parts })).toEqual(withoutPlaces(parseMarkdown(source)))
})

test('a text that was replaced is read anew', () => {
  const before = splitBlocks('a\n\nb\n\nc\n\nd')
  // Of the four earlier blocks only the first two could be kept. The first no longer matches at 0,
  // so none is reused and the cut starts from the beginning.
  expect(splitBlocks('x\n\nb\n\nc\n\nd\n\ne', before).map(({ source }) => source.trim())).toEqual([
    'x',
    'b',
    'c',
    'd',
    'e',
  ])
})

test('a block gets the definitions that it names, and code that still grows takes none in', () => {
  const changes = Array.from({ length: 300 }, (_, version) => `## [1.${version}]\n\n- a change`).join('\n\n')
  const links = Array.from({ length: 300 }, (_, version) => `[1.${version}]: https://a.b/${version}`).join('\n')
  const definitions = linkDefinitions(`${changes}\n\n${links}`)
  expect(withDefinitions('## [1.7]', definitions)).toBe('[1.7]: https://a.b/7\n\n## [1.7]')
  expect(withDefinitions('- a change', definitions)).toBe('- a change')
  // The code names 1.7, so that definition is added, but before the open fence. Behind it, the
  // address would become part of the code.
  const code = parseMarkdown(withDefinitions('```js\nconst first = list[1.7]', definitions))
  expect(JSON.stringify(code)).not.toContain('https')
})

test('a pattern is no note', () => {
  expect(splitBlocks('Use `[^a-z]` here.\n\nAnd go on.')).toHaveLength(2)
  expect(splitBlocks('See[^1].\n\n[^1]: There.')).toHaveLength(1)
})

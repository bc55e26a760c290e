import type { Nodes } from 'mdast'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'

// Reading Markdown takes a good deal of code: this file is loaded with the first answer, not with the app.

const parser = unified().use(remarkParse).use(remarkGfm, { singleTilde: false }).use(remarkCjkFriendly)

/** Levels of quotes and lists that nobody writes: each of them makes the parser slower. */
const DEEP_NESTING = /(?:(?:>|(?:[-*+]|\d+[.)]) )[ \t]*){16,}/g

/** Markdown as plain text on one line: the words stay, their marks go. */
export function markdownPreviewText(markdown: string): string {
  return textOf(parser.parse(markdown.replace(DEEP_NESTING, ' ')))
    .replace(/\s+/g, ' ')
    .trim()
}

/** These stand in the middle of a word or right beside one. */
const INLINE = new Set<Nodes['type']>(['emphasis', 'strong', 'delete', 'link', 'linkReference'])

function textOf(node: Nodes): string {
  switch (node.type) {
    case 'text':
    case 'inlineCode':
      return node.value
    case 'code':
      return ` ${node.value} `
    case 'image':
    case 'imageReference':
      return node.alt ?? ''
    case 'html':
      return `${/<img\b[^>]*\salt\s*=\s*(["'])(.*?)\1/i.exec(node.value)?.[2] ?? ''} `
    case 'break':
    case 'thematicBreak':
      return ' '
    default: {
      const text = 'children' in node ? node.children.map(textOf).join('') : ''
      return INLINE.has(node.type) ? text : ` ${text} `
    }
  }
}

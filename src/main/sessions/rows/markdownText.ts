import type { Emphasis, Nodes, Strong } from 'mdast'
import { parseMarkdown } from '../../foundation/parseMarkdown'

/** Markdown as plain text on one line: the words stay, their marks go. */
export function markdownPreviewText(markdown: string): string {
  const { root, source } = parseMarkdown(markdown)
  return textOf(root, source).replace(/\s+/g, ' ').trim()
}

/** These stand in the middle of a word or right beside one. */
const INLINE = new Set<Nodes['type']>(['emphasis', 'strong', 'delete', 'link', 'linkReference'])

function textOf(node: Nodes, source: string): string {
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
      return `${altOf(node.value)} `
    case 'break':
    case 'thematicBreak':
      return ' '
    default: {
      const text = 'children' in node ? node.children.map((child) => textOf(child, source)).join('') : ''
      if (node.type === 'emphasis' || node.type === 'strong') return withOwnMarks(node, text, source)
      return INLINE.has(node.type) ? text : ` ${text} `
    }
  }
}

function altOf(html: string): string {
  const [image = ''] = /<img\b[^>]*/i.exec(html) ?? []
  const [, double, single = ''] = /\salt\s*=\s*(?:"([^"]*)"|'([^']*)')/i.exec(image) ?? []
  return double ?? single
}

/** Names and sums hold what Markdown takes for marks: `__init__.py`, a path with stars, `2*3*4`. */
function withOwnMarks({ type, position }: Emphasis | Strong, text: string, source: string): string {
  const { start, end } = position ?? {}
  const [from = 0, to = 0] = [start?.offset, end?.offset]
  const mark = source.slice(from, from + (type === 'strong' ? 2 : 1))
  const before = source[from - 1] ?? ''
  const after = source.slice(to, to + 2)
  const isName = mark.startsWith('_')
    ? /^\w+$/.test(text) && ((mark === '__' && /^[a-z]/.test(text)) || before === '/' || /^(?:\/|\.\w)/.test(after))
    : /\w/.test(before) || /^\w/.test(after) || (before === '/' && /^[/.*]/.test(text))
  return isName ? mark + text + mark : text
}

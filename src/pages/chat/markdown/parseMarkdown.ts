import type { Root as HtmlRoot } from 'hast'
import type { Nodes, PhrasingContent, Root, RootContent, Text } from 'mdast'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { normalizeLatexDelimiters } from './latexDelimiters'

const parser = unified()
  .use(remarkParse)
  .use(remarkGfm, { singleTilde: false })
  .use(remarkCjkFriendly)
  .use(remarkMath)
  .use(remarkRehype, { clobberPrefix: 'note-' })

const CACHE_SIZE = 600
const MAX_CACHED_LENGTH = 20_000
const cache = new Map<string, HtmlRoot>()

/** The tree of a block; it never holds HTML that the text brought along. */
export function parseMarkdown(source: string): HtmlRoot {
  const known = cache.get(source)
  if (known) return known
  const html = parseGrowingMarkdown(source)
  if (source.length <= MAX_CACHED_LENGTH) {
    cache.set(source, html)
    const [oldest] = cache.keys()
    if (cache.size > CACHE_SIZE && oldest !== undefined) cache.delete(oldest)
  }
  return html
}

/** The same for a text that is about to change: its tree is not kept. */
export function parseGrowingMarkdown(source: string): HtmlRoot {
  const text = normalizeLatexDelimiters(source)
  const tree = parser.parse(text)
  quieten(tree, text)
  return parser.runSync(tree) as HtmlRoot
}

/** Shows HTML as the text that it is, and sums of money as what they are. */
function quieten(node: Nodes, source: string): void {
  if (!('children' in node)) return
  const children = (node.children as readonly RootContent[]).flatMap((child) => quietened(child, source, node))
  ;(node as Root).children = children
  for (const child of children) quieten(child, source)
}

function quietened(node: RootContent, source: string, parent: Nodes): readonly RootContent[] {
  if (node.type === 'html') {
    if (/^<br\s*\/?>$/i.test(node.value.trim())) return [{ type: 'break' }]
    const text = node.value.replace(/<!--[\s\S]*?(-->|$)/g, '')
    if (!text.trim()) return []
    const shown: Text = { type: 'text', value: text }
    return [isBlockParent(parent) ? { type: 'paragraph', children: [shown] } : shown]
  }
  if (node.type === 'inlineMath' && isMoney(node, source)) return [{ type: 'text', value: sourceOf(node, source) }]
  return [node]
}

/** "$5 and $10": a formula neither ends in a blank nor goes on with a digit. */
function isMoney(node: PhrasingContent & { value: string }, source: string): boolean {
  const raw = sourceOf(node, source)
  if (raw.startsWith('$$')) return false
  return /^\$\s|\s\$$/.test(raw) || /^\d/.test(source.slice(node.position?.end.offset ?? source.length))
}

function sourceOf({ position }: Nodes, source: string): string {
  return source.slice(position?.start.offset, position?.end.offset)
}

function isBlockParent({ type }: Nodes): boolean {
  return ['root', 'blockquote', 'listItem', 'footnoteDefinition'].includes(type)
}

import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { Element, Root as HtmlRoot } from 'hast'
import type { Link, Nodes, PhrasingContent, Root, RootContent, Text } from 'mdast'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import remarkMath from 'remark-math'
import remarkParse from 'remark-parse'
import remarkRehype from 'remark-rehype'
import { unified } from 'unified'
import { withoutPiles } from '../common/visibleText'
import { addressLength, autolinkText } from './autolink'
import { isDeeperThan } from './depth'
import { normalizeLatexDelimiters } from './latexDelimiters'
import { notePieces, parseNotes, type ReadPiece, readNotePiece } from './parseNotes'
import { hasNotes } from './splitBlocks'
import { isTangled } from './tangled'

const parser = unified()
  .use(remarkParse)
  .use(remarkGfm, { singleTilde: false })
  .use(remarkCjkFriendly)
  .use(remarkMath)
  .use(remarkRehype, { clobberPrefix: 'note-' })

const CACHE_SIZE = 2000
const MAX_CACHED_LENGTH = 20_000
const cache = new BoundedMap<string, HtmlRoot>(CACHE_SIZE)

/** The tree of a block; it never holds HTML that the text brought along. */
export function parseMarkdown(source: string): HtmlRoot {
  const known = cache.get(source)
  if (known) return known
  const html = parseGrowingMarkdown(source)
  if (source.length <= MAX_CACHED_LENGTH) cache.set(source, html)
  return html
}

/** A page that lays out much deeper trees ends without a word. */
const MAX_DEPTH = 120

/** The same for a text that is about to change: its tree is not kept. */
export function parseGrowingMarkdown(source: string): HtmlRoot {
  const written = withoutPiles(source)
  const text = normalizeLatexDelimiters(written)
  if (isTangled(text)) return asWritten(written)
  const tree = hasNotes(text) ? parseNotes(text, read) : read(text)
  return tree ? (parser.runSync(tree) as HtmlRoot) : asWritten(written)
}

/** The parts of a text with footnotes that can be read ahead one by one, before the whole of it is. */
export function partsToReadAhead(source: string): readonly string[] {
  const text = normalizeLatexDelimiters(source)
  return hasNotes(text) && !isTangled(text) ? notePieces(text) : []
}

export const readAhead = (part: string): void => void readNotePiece(part, read)

const read: ReadPiece = (source, pick = (tree) => tree) => {
  const tree = pick(parser.parse(source))
  if (isDeeperThan(tree, MAX_DEPTH)) return undefined
  quieten(tree, source)
  return tree
}

/** A text in the form of code, for what can't be read in any other way. */
function asWritten(source: string): HtmlRoot {
  const code: Element = {
    type: 'element',
    tagName: 'code',
    properties: {},
    children: [{ type: 'text', value: source }],
  }
  return { type: 'root', children: [{ type: 'element', tagName: 'pre', properties: {}, children: [code] }] }
}

/** Shows HTML as the text that it is, sums of money as what they are, and ends addresses where their sentence goes on. */
function quieten(node: Nodes, source: string): void {
  if (!('children' in node)) return
  // The words say from which side they are read. Paragraphs see to that in the style sheet.
  if (['list', 'table', 'blockquote'].includes(node.type)) node.data = { hProperties: { dir: 'auto' } }
  const children = (node.children as readonly RootContent[]).flatMap((child) => quietened(child, source, node))
  ;(node as Root).children = children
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
  if (node.type === 'link') {
    const address = bareAddress(node, source)
    const end = address && addressLength(address)
    if (address && end && end < address.length) return [linkTo(address.slice(0, end)), ...readOn(address.slice(end))]
  }
  quieten(node, source)
  return [node]
}

/** The text of a link that was written as its address alone. */
function bareAddress({ url, children, position }: Link, source: string): string | undefined {
  const [only] = children
  if (children.length !== 1 || only?.type !== 'text' || !url.endsWith(only.value)) return undefined
  const first = position && source[position.start.offset ?? 0]
  return first === '[' || first === '<' || url.startsWith('mailto:') ? undefined : only.value
}

const linkTo = (address: string): Link => ({
  type: 'link',
  url: /^https?:/i.test(address) ? address : `http://${address}`,
  children: [{ type: 'text', value: address }],
})

const MAX_READ_ON = 2000

/** What the parser took for the end of an address is text like any other. */
function readOn(text: string): readonly RootContent[] {
  if (text.length < MAX_READ_ON && /[*_`~$[]/.test(text)) {
    const tree = parser.parse(text)
    quieten(tree, text)
    const [paragraph] = tree.children
    if (tree.children.length === 1 && paragraph?.type === 'paragraph') return paragraph.children
  }
  return autolinkText(text).map((part) =>
    part.kind === 'link' ? linkTo(part.text) : { type: 'text', value: part.text },
  )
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

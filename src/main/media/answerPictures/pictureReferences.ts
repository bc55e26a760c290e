/*
 * Finds the pictures of a Markdown text, with offsets by which a caller can cut them out and
 * replace them. The text becomes a tree that is walked twice: first for definitions, then for
 * pictures, because a definition may stand below the picture that uses it.
 */
import type { Definition, Nodes } from 'mdast'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'

export interface PictureReference {
  readonly url: string
  readonly title: string
  readonly alt: string
  /** Its place in the text. */
  readonly start: number
  /**
   * Exclusive, so `slice(start, end)` gives the whole picture.
   */
  readonly end: number
}

const parser = unified().use(remarkParse).use(remarkGfm)

/** The pictures of a Markdown text in their order, those included whose address stands elsewhere in it. */
export function taskImageReferences(markdown: string): readonly PictureReference[] {
  // Spares the parsing, as both kinds of picture begin with these two characters.
  if (!markdown.includes('![')) return []
  const definitions = new Map<string, Definition>()
  const found: PictureReference[] = []
  const root = parser.parse(markdown)
  walk(root, (node) => {
    // Of several definitions with one identifier Markdown takes the first.
    if (node.type === 'definition' && !definitions.has(node.identifier)) definitions.set(node.identifier, node)
  })
  walk(root, (node) => {
    if (node.type !== 'image' && node.type !== 'imageReference') return
    const target = node.type === 'image' ? node : definitions.get(node.identifier)
    const [start, end] = [node.position?.start.offset, node.position?.end.offset]
    if (!target || start === undefined || end === undefined) return
    found.push({ url: target.url, title: target.title ?? '', alt: node.alt ?? '', start, end })
  })
  return found
}

function walk(node: Nodes, visit: (node: Nodes) => void): void {
  visit(node)
  if ('children' in node) for (const child of node.children) walk(child, visit)
}

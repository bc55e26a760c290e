import type { TextRange } from '@marnu/maker-shared/userContent'
import { Fragment, type Node } from '@tiptap/pm/model'
import type { ComposerDocument } from '../../../stores/composerDrafts'
import { schema } from './schema'

export interface DocumentText {
  readonly text: string
  readonly pastedTextRanges: readonly TextRange[]
}

/** The document as it is sent: every chip written out, lists with their marks. */
export function documentText(doc: Node): DocumentText {
  const writer = { text: '', ranges: [] as TextRange[] }
  doc.forEach((block, _, index) => {
    if (index > 0) writer.text += '\n'
    if (block.type === schema.nodes.paragraph) {
      writeInline(block, '', writer)
      return
    }
    const { start, marker, separator } = block.attrs
    block.forEach((item, __, place) => {
      const prefix = `${start === undefined ? '' : start + place}${marker}${separator}`
      writer.text += `${place > 0 ? '\n' : ''}${prefix}`
      if (item.firstChild) writeInline(item.firstChild, ' '.repeat(prefix.length), writer)
    })
  })
  return trimmed(writer.text, writer.ranges)
}

function writeInline(paragraph: Node, indent: string, writer: { text: string; ranges: TextRange[] }): void {
  paragraph.forEach((node) => {
    const start = writer.text.length
    writer.text += node.isText ? node.text : (node.type.spec.leafText?.(node) ?? '')
    if (node.type === schema.nodes.hardBreak) writer.text += indent
    if (node.type === schema.nodes.pastedTextChip) writer.ranges.push({ start, end: writer.text.length })
  })
}

function trimmed(text: string, ranges: readonly TextRange[]): DocumentText {
  const result = text.trim()
  const cut = text.length - text.trimStart().length
  const within = (place: number) => Math.min(Math.max(place - cut, 0), result.length)
  const moved = ranges.map(({ start, end }) => ({ start: within(start), end: within(end) }))
  return { text: result, pastedTextRanges: moved.filter(({ start, end }) => start < end) }
}

/** Lines as paragraphs; nothing in them is read as a mark. */
export function paragraphsOf(text: string): Node[] {
  return text.split(/\r\n?|\n/).map((line) => schema.nodes.paragraph.create(null, line ? schema.text(line) : null))
}

/** A message that comes back into the composer. */
export function documentFromText(
  { text, pastedTextRanges = [] }: Partial<DocumentText>,
  label: (text: string) => string,
) {
  if (!text) return undefined
  const blocks: Node[] = []
  let open: Node[] = []
  const addLines = (part: string) => {
    for (const [index, line] of part.split('\n').entries()) {
      if (index > 0) {
        blocks.push(schema.nodes.paragraph.create(null, open))
        open = []
      }
      if (line) open.push(schema.text(line))
    }
  }
  let place = 0
  for (const { start, end } of pastedTextRanges) {
    addLines(text.slice(place, start))
    const pasted = text.slice(start, end)
    open.push(schema.nodes.pastedTextChip.create({ text: pasted, display: label(pasted) }))
    place = end
  }
  addLines(text.slice(place))
  blocks.push(schema.nodes.paragraph.create(null, Fragment.from(open)))
  return toStored(schema.nodes.doc.create(null, blocks))
}

/** Undefined for a document without content. */
export function toStored(doc: Node): ComposerDocument | undefined {
  return isEmptyDocument(doc) ? undefined : (doc.toJSON() as ComposerDocument)
}

export const isEmptyDocument = (doc: Node) => doc.childCount === 1 && doc.firstChild?.content.size === 0

/** A stored document, or what can be saved of its text when it comes from another version. */
export function fromStored(stored: ComposerDocument | undefined): Node {
  const empty = schema.nodes.doc.create(null, schema.nodes.paragraph.create())
  if (!stored) return empty
  try {
    const doc = schema.nodeFromJSON(stored)
    doc.check()
    return doc
  } catch {
    const text = stored.content.map(textWithin).join('\n')
    return schema.nodes.doc.create(null, paragraphsOf(text))
  }
}

function textWithin(value: unknown): string {
  const { text, content } = (value ?? {}) as { text?: unknown; content?: unknown }
  if (typeof text === 'string') return text
  return Array.isArray(content) ? content.map(textWithin).join('') : ''
}

/*
 * Turns composer documents into the text that is sent or stored, and such text back into
 * documents. On the way out, a shared Writer gathers the text block by block and notes where
 * pasted texts and linked mentions lie in it; trimming comes last and moves those ranges along. On
 * the way back, lines become paragraphs and the noted parts become chips, while list marks stay
 * plain text. Stored drafts take another path, as JSON that is checked against the schema when it
 * is loaded.
 */
import { describeAgentInputReference } from '@marnu/maker-shared/references/agentReferences'
import { splitSessionLinks } from '@marnu/maker-shared/references/sessionLinks'
import type { AgentInputReference, PastedTextRange, PersistedUserContent } from '@marnu/maker-shared/userContent'
import { encodeQuote, userTextParts } from '@marnu/maker-shared/userTextParts'
import type { Node } from '@tiptap/pm/model'
import type { ComposerDocument } from '../../../stores/composerDrafts'
import { schema } from './composerSchema'
import { isLinked, mentionOf, referenceOf } from './linkedMentions'

export type DocumentText = Pick<PersistedUserContent, 'text' | 'quotesEncoded' | 'pastedTextRanges' | 'agentReferences'>

/**
 * Ranges are offsets into the text before it is trimmed, so text may only grow at its end while
 * they are gathered.
 */
interface Writer {
  text: string
  hasQuotes: boolean
  readonly pasted: PastedTextRange[]
  readonly references: AgentInputReference[]
}

/** The document as it is sent: every chip written out, lists with their marks. */
export function documentText(doc: Node): DocumentText {
  const writer: Writer = { text: '', hasQuotes: false, pasted: [], references: [] }
  doc.forEach((block, _, index) => {
    if (index > 0) writer.text += '\n'
    if (block.type === schema.nodes.paragraph) {
      writeInline(block, '', writer)
      return
    }
    // Only paragraphs and lists are blocks. A bullet list has no start, which is how the two kinds
    // of list are told apart below.
    const { start, marker, separator } = block.attrs
    block.forEach((item, __, place) => {
      // With start 3, marker "." and one blank, the second item gets "4. ".
      const prefix = `${start === undefined ? '' : start + place}${marker}${separator}`
      writer.text += `${place > 0 ? '\n' : ''}${prefix}`
      // Lines after a break inside the item are indented by the width of its mark, three blanks
      // for "4. ", so that they stay under its text.
      if (item.firstChild) writeInline(item.firstChild, ' '.repeat(prefix.length), writer)
    })
  })
  return trimmed(writer)
}

function writeInline(paragraph: Node, indent: string, writer: Writer): void {
  const { hardBreak, mentionChip, pastedTextChip, quoteChip } = schema.nodes
  let isBesidePasted = false
  paragraph.forEach((node) => {
    const written = node.isText ? (node.text ?? '') : (node.type.spec.leafText?.(node) ?? '')
    const isPasted = node.type === pastedTextChip
    // The agent would take words that adjoin a pasted text for a part of it.
    const adjoins = /\S$/.test(writer.text) && /^\S/.test(written) && node.type !== quoteChip
    // Applies on both sides of a pasted text: "see" before a pasted "x" is written as "see", a
    // newline and "x". Where a blank or a line's end already parts them, nothing is added.
    if ((isPasted || isBesidePasted) && adjoins) writer.text += `\n${indent}`
    isBesidePasted = isPasted
    // Taken after the added newline, so that a range covers only the node's own text.
    const start = writer.text.length
    if (node.type === quoteChip) {
      // The second argument tells whether the quote opens the message, with nothing but blanks
      // before it.
      writer.text += encodeQuote(node.attrs.text, !writer.text.trim())
      writer.hasQuotes = true
      return
    }
    writer.text += written
    if (node.type === hardBreak) writer.text += indent
    if (isPasted) {
      writer.pasted.push({ start, end: writer.text.length, display: node.attrs.display })
    }
    if (node.type === mentionChip && isLinked(node.attrs.kind)) {
      const { kind, path, label } = node.attrs
      const reference = referenceOf({ kind, path, label }, { start, end: writer.text.length })
      // A link that can't be parsed still stands in the text, only without a reference.
      if (reference) writer.references.push(reference)
    }
  })
}

/**
 * Removes blanks at both ends and shifts the ranges by what was cut in front. With two blanks cut,
 * a range from 2 to 10 becomes 0 to 8. Pasted ranges may themselves begin or end with blanks, so
 * they are clamped to the result, and those left empty are dropped.
 */
function trimmed({ text, hasQuotes, pasted, references }: Writer): DocumentText {
  const result = text.trim()
  const cut = text.length - text.trimStart().length
  const within = (place: number) => Math.min(Math.max(place - cut, 0), result.length)
  const moved = pasted.map(({ start, end, display }) => ({ start: within(start), end: within(end), display }))
  return {
    text: result,
    ...(hasQuotes ? { quotesEncoded: true } : {}),
    pastedTextRanges: moved.filter(({ start, end }) => start < end),
    // Each begins and ends with a sign, so none is cut.
    agentReferences: references.map((reference) => ({
      ...reference,
      start: reference.start - cut,
      end: reference.end - cut,
    })),
  }
}

/** Lines as paragraphs; nothing in them is read as a mark. */
export function paragraphsOf(text: string): Node[] {
  // ProseMirror allows no empty text nodes, so an empty line becomes a paragraph without content.
  return text.split(/\r\n?|\n/).map((line) => schema.nodes.paragraph.create(null, line ? schema.text(line) : null))
}

/** A copied text, in which links to sessions are mentions again. Of those without a name the caller knows one. */
export function linkedParagraphsOf(text: string, nameSession: (href: string) => string): Node[] {
  return text.split(/\r\n?|\n/).map((line) => {
    const nodes = splitSessionLinks(line).map((part) =>
      'text' in part ? schema.text(part.text) : sessionChip(part.href, part.title || nameSession(part.href)),
    )
    return schema.nodes.paragraph.create(null, nodes)
  })
}

const sessionChip = (path: string, label: string): Node =>
  schema.nodes.mentionChip.create({ kind: 'session', path, label })

function chipOf(reference: AgentInputReference): Node {
  const label = describeAgentInputReference(reference) ?? ''
  const mention = mentionOf(reference)
  // What the composer can't name comes back as plain words. The kind stands in for a missing label
  // because a text node must not be empty.
  return mention ? schema.nodes.mentionChip.create({ ...mention, label }) : schema.text(label || reference.kind)
}

/** A message that comes back into the composer. */
export function documentFromText(content: DocumentText): ComposerDocument | undefined {
  const blocks: Node[] = []
  // Holds the inline nodes of the paragraph being built. It outlives a single part, so a chip and
  // the words around it stay in one paragraph.
  let open: Node[] = []
  const closeParagraph = () => {
    blocks.push(schema.nodes.paragraph.create(null, open))
    open = []
  }
  for (const part of userTextParts(content)) {
    if (part.type === 'quote') open.push(schema.nodes.quoteChip.create({ text: part.text }))
    else if (part.type === 'pasted') open.push(schema.nodes.pastedTextChip.create(part))
    else if (part.type === 'reference') open.push(chipOf(part.reference))
    else {
      for (const [index, line] of part.text.split('\n').entries()) {
        // Each newline ends the paragraph before it: "a\nb" closes the one with "a" and leaves "b"
        // open for the next part.
        if (index > 0) closeParagraph()
        if (line) open.push(schema.text(line))
      }
    }
  }
  // Closes the last paragraph even when it is empty, since a doc needs at least one block.
  closeParagraph()
  return toStored(schema.nodes.doc.create(null, blocks))
}

/** Undefined for a document without content. */
export function toStored(doc: Node): ComposerDocument | undefined {
  return isEmptyDocument(doc) ? undefined : (doc.toJSON() as ComposerDocument)
}

/**
 * A single empty paragraph counts as empty, but an empty list item doesn't, because the list has
 * the item as content.
 */
export const isEmptyDocument = (doc: Node) => doc.childCount === 1 && doc.firstChild?.content.size === 0

/** A stored document, or what can be saved of its text when it comes from another version. */
export function fromStored(stored: ComposerDocument | undefined): Node {
  const empty = schema.nodes.doc.create(null, schema.nodes.paragraph.create())
  if (!stored) return empty
  try {
    const doc = schema.nodeFromJSON(stored)
    // Building from JSON fails on unknown node types but doesn't check how nodes are nested; this
    // does, and its error leads to the same rescue of the text.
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

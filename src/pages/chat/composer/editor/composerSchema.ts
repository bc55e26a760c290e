/*
 * Defines the nodes and the one mark of a composer document, and how each is read from and written
 * to HTML. Paragraphs and flat lists hold text, hard breaks and chips; a list item holds exactly
 * one paragraph, so lists can't nest. Chips are atoms whose attributes carry the whole content,
 * while their HTML may show less. Their leafText gives the plain text that textBetween and
 * documentText's writer rely on.
 */
import { type DOMOutputSpec, type Node, Schema } from '@tiptap/pm/model'
import { isLinked } from './linkedMentions'
import { mentionSign } from './mentionSign'

/** What a message is written in. The names stand in stored drafts. */
export const schema = new Schema({
  nodes: {
    doc: { content: 'block+' },
    paragraph: { group: 'block', content: 'inline*', parseDOM: [{ tag: 'p' }], toDOM: () => ['p', 0] },
    bulletList: {
      group: 'block',
      content: 'listItem+',
      attrs: { marker: { default: '-' }, separator: { default: ' ' } },
      parseDOM: [{ tag: 'ul', getAttrs: (list) => ({ marker: list.dataset.marker ?? '-' }) }],
      toDOM: ({ attrs }) => ['ul', { 'data-marker': attrs.marker }, 0],
    },
    orderedList: {
      group: 'block',
      content: 'listItem+',
      attrs: { start: { default: 1 }, marker: { default: '.' }, separator: { default: ' ' } },
      parseDOM: [{ tag: 'ol', getAttrs: readOrderedList }],
      toDOM: writeOrderedList,
    },
    listItem: { content: 'paragraph', defining: true, parseDOM: [{ tag: 'li' }], toDOM: () => ['li', 0] },
    hardBreak: {
      group: 'inline',
      inline: true,
      selectable: false,
      // Lets a break count as one character in textBetween, just as it takes up one place in the
      // document.
      leafText: () => '\n',
      parseDOM: [{ tag: 'br' }],
      toDOM: () => ['br'],
    },
    /** What the message names. The path of what lies in no folder is a link. */
    mentionChip: {
      group: 'inline',
      inline: true,
      atom: true,
      attrs: { kind: { default: 'file' }, path: {}, label: {} },
      // Linked kinds write their bare link, the others an at-sign and the path: "my file.ts"
      // becomes @"my file.ts", since a blank would otherwise end the path.
      leafText: ({ attrs }) => (isLinked(attrs.kind) ? attrs.path : mentionText(attrs.path)),
      parseDOM: [
        {
          tag: 'span[data-mention-path]',
          // The sign is an svg without text, so textContent is the label alone.
          getAttrs: ({ dataset, textContent }) => ({
            kind: dataset.mentionKind ?? 'file',
            path: dataset.mentionPath,
            label: textContent,
          }),
        },
      ],
      toDOM: ({ attrs }) => [
        'span',
        {
          'data-mention-path': attrs.path,
          'data-mention-kind': attrs.kind,
          title: isLinked(attrs.kind) ? attrs.label : attrs.path,
        },
        mentionSign(attrs),
        ['span', attrs.label],
      ],
    },
    /** A long pasted text, folded. */
    pastedTextChip: {
      group: 'inline',
      inline: true,
      atom: true,
      attrs: { text: {}, display: {} },
      // The full text goes into the message; display is only what the chip shows.
      leafText: ({ attrs }) => attrs.text,
      parseDOM: [
        {
          tag: 'span[data-pasted-text]',
          getAttrs: ({ dataset }) => ({ text: dataset.pastedText, display: dataset.display }),
        },
      ],
      // The whole text stays in the data attribute, so that copying the HTML and reading it back
      // loses nothing; only the title is cut at 600 characters.
      toDOM: ({ attrs }) => [
        'span',
        { 'data-pasted-text': attrs.text, 'data-display': attrs.display, title: attrs.text.slice(0, 600) },
        attrs.display,
      ],
    },
    /** A passage of the conversation that the message is about. */
    quoteChip: {
      group: 'inline',
      inline: true,
      atom: true,
      attrs: { text: {} },
      // For plain reading only. The writer in documentText encodes quotes itself and passes this
      // text by.
      leafText: ({ attrs }) => attrs.text,
      parseDOM: [{ tag: 'span[data-quote-text]', getAttrs: ({ dataset }) => ({ text: dataset.quoteText }) }],
      toDOM: ({ attrs: { text } }) => [
        'span',
        { 'data-quote-text': text, title: `“${text.slice(0, 600)}”` },
        // Only the beginning can be seen.
        text.slice(0, 200).replace(/\s+/g, ' '),
      ],
    },
    text: { group: 'inline' },
  },
  marks: {
    /** Words of somebody who still speaks. What is typed at their end is none. */
    spoken: { attrs: { run: {} }, inclusive: false, toDOM: () => ['span', { 'data-spoken': '' }, 0] },
  },
})

/** The agents know a file by the sign before its path. */
const mentionText = (path: string): string => (/\s/.test(path) ? `@"${path}"` : `@${path}`)

/**
 * A list without a start gives Number(null), which is 0 and so becomes 1, as do fractions and
 * negative numbers. An unknown marker becomes a dot, and "、" gets no separator, which matches what
 * detectListPrefix yields.
 */
function readOrderedList(list: HTMLElement) {
  const start = Number(list.getAttribute('start'))
  const { marker: given, separator = ' ' } = list.dataset
  const marker = given === ')' || given === '、' ? given : '.'
  return {
    start: Number.isInteger(start) && start > 0 ? start : 1,
    marker,
    separator: marker === '、' ? '' : separator,
  }
}

/**
 * Leaves out each value that readOrderedList fills in by itself, so a plain list stays a bare ol.
 * A list with start 3, marker ")" and one blank gets start and data-marker, but no data-separator.
 */
function writeOrderedList({ attrs: { start, marker, separator } }: Node): DOMOutputSpec {
  return [
    'ol',
    {
      ...(start === 1 ? {} : { start }),
      ...(marker === '.' ? {} : { 'data-marker': marker }),
      ...(marker === '、' || separator === ' ' ? {} : { 'data-separator': separator }),
    },
    0,
  ]
}

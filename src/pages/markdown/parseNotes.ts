import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { Root, RootContent } from 'mdast'
import { cutNotes, linkDefinitions, withDefinitions } from './splitBlocks'

/** Between what a piece has to know and the piece itself. */
const BORDER = '<!---->'
const CACHE_SIZE = 1000
/** Those that were used last stay. */
const cache = new BoundedMap<string, readonly RootContent[]>(CACHE_SIZE)

/** Nothing for a text that is better left as it was written. */
export type ReadPiece = (source: string, pick?: (tree: Root) => Root) => Root | undefined

/**
 * Reads a text with footnotes. The parser's work grows with the square of their number, so it gets the text in pieces, and
 * each only once while the text grows. A sign is only taken for a footnote's when the piece knows that there is such a note.
 */
export function parseNotes(text: string, read: ReadPiece): Root | undefined {
  const children: RootContent[] = []
  for (const piece of notePieces(text)) {
    const found = readNotePiece(piece, read)
    if (!found) return undefined
    children.push(...found)
  }
  return { type: 'root', children }
}

export function readNotePiece(piece: string, read: ReadPiece): readonly RootContent[] | undefined {
  const found = cache.get(piece) ?? read(piece, withoutKnown)?.children
  if (found) cache.set(piece, found)
  return found
}

/** Each with what it has to know of the others. */
export function notePieces(text: string): readonly string[] {
  const notes = new Set(signsOf(text, /^ {0,3}(\[\^[^\]\s]+\]):/gm))
  const links = linkDefinitions(text)
  return cutNotes(text).map((piece) => {
    const own = new Set(/`{3}|~{3}/.test(piece) ? [] : signsOf(piece, /^ {0,3}(\[\^[^\]\s]+\]):/gm))
    const foreign = new Set(signsOf(piece, /(\[\^[^[\]\s]+\])/g).filter((sign) => notes.has(sign) && !own.has(sign)))
    const known = [...foreign].map((sign) => `${sign}: .`)
    return withDefinitions([...known, '', BORDER, '', piece].join('\n'), links)
  })
}

const signsOf = (text: string, pattern: RegExp): string[] =>
  [...text.matchAll(pattern)].map(([, sign = '']) => sign.toLowerCase())

function withoutKnown({ children, ...root }: Root): Root {
  const border = children.findIndex((child) => child.type === 'html' && child.value === BORDER)
  return { ...root, children: children.slice(border + 1) }
}

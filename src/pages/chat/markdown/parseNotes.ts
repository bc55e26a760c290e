import type { Root } from 'mdast'
import { cutNotes, linkDefinitions, withDefinitions } from './splitBlocks'

/** Between what a piece has to know and the piece itself. */
const BORDER = '<!---->'

/**
 * The trees of a text with footnotes. The parser's work grows with the square of their number, so it gets the text in
 * pieces. A sign is only taken for a footnote's when the piece knows that there is such a note.
 */
export function parseNotes(text: string, parse: (source: string) => Root): readonly { tree: Root; source: string }[] {
  const notes = new Set([...text.matchAll(/^ {0,3}(\[\^[^\]\s]+\]):/gm)].map(([, sign = '']) => sign.toLowerCase()))
  const links = linkDefinitions(text)
  return cutNotes(text).map((piece) => {
    const signs = new Set([...piece.matchAll(/\[\^[^\]\s]+\]/g)].map(([sign]) => sign.toLowerCase()))
    const known = [...signs].filter((sign) => notes.has(sign)).map((sign) => `${sign}: .`)
    const source = withDefinitions([...known, '', BORDER, '', piece].join('\n'), links)
    const { children, ...root } = parse(source)
    const border = children.findIndex((child) => child.type === 'html' && child.value === BORDER)
    return { tree: { ...root, children: children.slice(border + 1) }, source }
  })
}

import type { TextRange } from './wordChanges'

/** A text and the kind of token that it is; empty for plain text. */
type Token = readonly [text: string, token: string]

/** A stretch of a line that has changed as a whole, or not at all. */
export interface LinePiece {
  readonly isChanged: boolean
  readonly tokens: readonly Token[]
}

/** Cuts a coloured line where its changed words begin and end. Colours that belong to another text are left out. */
export function linePieces(
  content: string,
  colored: readonly Token[] | undefined,
  ranges: readonly TextRange[],
): readonly LinePiece[] {
  const fits = colored?.reduce((text, [part]) => text + part, '') === content
  const tokens: readonly Token[] = fits && colored ? colored : [[content, '']]
  if (!ranges.length) return [{ isChanged: false, tokens }]
  const edges = ranges.flatMap(({ start, end }) => [start, end])
  const pieces: { isChanged: boolean; tokens: Token[] }[] = []
  let at = 0
  let edge = 0
  let current: Token[] = []
  const endPiece = () => {
    if (current.length) pieces.push({ isChanged: edge % 2 === 1, tokens: current })
    current = []
    edge++
  }
  for (const [text, token] of tokens) {
    let rest = text
    while (edge < edges.length && (edges[edge] ?? 0) < at + rest.length) {
      const length = (edges[edge] ?? 0) - at
      if (length > 0) current.push([rest.slice(0, length), token])
      rest = rest.slice(length)
      at += length
      endPiece()
    }
    if (rest) current.push([rest, token])
    at += rest.length
  }
  endPiece()
  return pieces
}

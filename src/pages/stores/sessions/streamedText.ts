/** A text that arrives in pieces. */
export interface StreamedText {
  readonly text: string
  /** How much of the whole text has been received, in UTF-16 units. */
  readonly end: number
  /** What came after a part that is missing. */
  readonly afterGap: readonly TextPiece[]
}

export interface TextPiece {
  readonly text: string
  /** Where the piece begins in the whole text; without it the piece simply follows. */
  readonly offset?: number | undefined
}

export function beginText(text: string): StreamedText {
  return { text, end: text.length, afterGap: [] }
}

/** The very same text when the piece says nothing new. */
export function addPiece(known: StreamedText, piece: TextPiece): StreamedText {
  const offset = piece.offset ?? known.end
  const end = offset + piece.text.length
  if (end <= known.end) return known
  const hasGap = offset > known.end || known.afterGap.length > 0
  return {
    text: known.text + piece.text.slice(Math.max(0, known.end - offset)),
    end,
    afterGap: hasGap ? [...known.afterGap, { text: piece.text, offset }] : known.afterGap,
  }
}

/** Takes in the text from its beginning, read while further pieces were on their way. */
export function fillFromStart(known: StreamedText, text: string): StreamedText {
  if (!known.afterGap.length && text.length <= known.end) return known
  return known.afterGap.reduce(addPiece, beginText(text))
}

/*
 * Cuts a line of text into plain and matched segments for display. The places of the matches are
 * turned from bytes into string positions, then a cursor runs along the line so that each segment
 * begins where the last one ended.
 */
import type { SearchMatch } from '@marnu/maker-shared/channels'

export interface LineSegment {
  readonly type: 'text' | 'match'
  readonly text: string
  readonly key: string
}

/** A line with its matches marked. Its leading white space is left out, and no text is repeated. */
export function lineSegments({ lineText, submatches }: Pick<SearchMatch, 'lineText' | 'submatches'>): LineSegment[] {
  const lead = lineText.length - lineText.trimStart().length
  if (!submatches.length) return [{ type: 'text', text: lineText.trimStart(), key: `text:0:${lineText.length}` }]
  const placeOf = characterPlaces(lineText)
  const segments: LineSegment[] = []
  const add = (type: LineSegment['type'], from: number, to: number) => {
    // Empty pieces are dropped, such as a match that lies wholly in the indentation.
    if (to > from) segments.push({ type, text: lineText.slice(from, to), key: `${type}:${from}:${to}` })
  }
  let cursor = 0
  // Overlaps are cut at the cursor: in 'abcdef', [1, 3] gives 'bc', and [2, 5] then starts at 3
  // and gives 'de'.
  for (const submatch of submatches.toSorted((a, b) => a.start - b.start)) {
    const start = Math.max(placeOf(submatch.start), cursor)
    const end = Math.max(placeOf(submatch.end), start)
    add('text', Math.max(cursor, lead), start)
    add('match', Math.max(start, lead), end)
    cursor = end
  }
  add('text', Math.max(cursor, lead), lineText.length)
  return segments
}

/** The search program counts bytes. */
function characterPlaces(text: string): (byte: number) => number {
  const bytes = new TextEncoder().encode(text)
  // Equal lengths mean pure ASCII, where bytes and string positions agree.
  if (bytes.length === text.length) return (byte) => Math.min(byte, text.length)
  const decoder = new TextDecoder()
  return (byte) => decoder.decode(bytes.subarray(0, byte)).length
}

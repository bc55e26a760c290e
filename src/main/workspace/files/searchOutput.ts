import path from 'node:path'
import type { SearchMatch } from '@marnu/maker-shared/channels'
import * as z from 'zod'
import { LINE_LEAD_BYTES, MAX_LINE_BYTES, MAX_MATCH_BYTES, MAX_PLACES_BYTES } from './limits'

/**
 * Reads the matches in what ripgrep writes. Each comes with its whole line and every place in it, which is all of a file
 * without line breaks, several times over: beyond a limit only the places that come first are kept.
 */
export function createMatchReader(onMatch: (match: SearchMatch) => void): (chunk: Buffer) => void {
  let parts: Buffer[] = []
  let length = 0
  /** What stood before the text of a line that was too long to keep. */
  let head: Buffer | null = null
  let isEnough = false

  const take = (part: Buffer) => {
    if (isEnough) return
    parts.push(part)
    length += part.length
    if (length <= MAX_MATCH_BYTES) return
    let kept = Buffer.concat(parts)
    isEnough = kept.includes(PLACES)
    if (!isEnough) {
      head ??= kept.subarray(0, kept.indexOf(TEXT))
      kept = kept.subarray(-PLACES.length)
    }
    parts = [kept]
    length = kept.length
  }

  return (chunk) => {
    let from = 0
    for (let end = chunk.indexOf('\n'); end >= 0; end = chunk.indexOf('\n', from)) {
      take(chunk.subarray(from, end))
      from = end + 1
      const match = parseMatch(Buffer.concat(parts), head)
      parts = []
      length = 0
      head = null
      isEnough = false
      if (match) onMatch(match)
    }
    take(chunk.subarray(from))
  }
}

// Within a text each quote has a backslash, so these stand only where they belong.
const MATCH = '{"type":"match"'
const TEXT = ',"lines":{'
const PLACES = '},"line_number":'
const NEXT_PLACE = '},{"match":'

const textOrBytes = z
  .union([z.object({ text: z.string() }), z.object({ bytes: z.string() })])
  .transform((value) => ('text' in value ? Buffer.from(value.text) : Buffer.from(value.bytes, 'base64')))

const matchLine = z.object({
  type: z.literal('match'),
  data: z.object({
    path: z.object({ text: z.string() }),
    lines: textOrBytes,
    line_number: z.number(),
    submatches: z.array(z.object({ match: textOrBytes, start: z.number(), end: z.number() })),
  }),
})

/** Null for everything but a match in a file whose name is text. */
function parseMatch(line: Buffer, head: Buffer | null): SearchMatch | null {
  const places = line.indexOf(PLACES)
  // Most lines are no matches.
  if (places < 0 || !(head ?? line).subarray(0, MATCH.length).equals(Buffer.from(MATCH))) return null
  const beginning = head ? `${head}${TEXT}"text":""` : line.toString('utf8', 0, places)
  const parsed = matchLine.safeParse(parseJson(beginning + firstPlaces(line.subarray(places))))
  if (!parsed.success) return null
  const { path: file, lines, line_number: lineNumber, submatches } = parsed.data.data
  const relPath = file.text.split(path.sep).join('/').replace(/^\.\//, '')
  if (!head) {
    const found = submatches.map(({ start, end }) => ({ start, end }))
    return { relPath, lineNumber, ...cutLine(withoutLineEnd(lines), found) }
  }
  const found = submatches[0]?.match ?? Buffer.alloc(0)
  return { relPath, lineNumber, ...cutLine(found, [{ start: 0, end: found.length }]) }
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null // not what ripgrep writes
  }
}

/** The number of the line and as many of the places in it as anybody will see. */
function firstPlaces(places: Buffer): string {
  if (places.length <= MAX_PLACES_BYTES) return places.toString()
  const text = places.toString('utf8', 0, MAX_PLACES_BYTES)
  const end = text.lastIndexOf(NEXT_PLACE)
  return end < 0 ? `${text.slice(0, text.indexOf('[') + 1)}]}}` : `${text.slice(0, end)}}]}}`
}

function withoutLineEnd(line: Buffer): Buffer {
  let end = line.length
  if (line[end - 1] === 0x0a) end--
  if (line[end - 1] === 0x0d) end--
  return line.subarray(0, end)
}

/** The part of a long line around its first match. */
function cutLine(line: Buffer, submatches: SearchMatch['submatches']): Pick<SearchMatch, 'lineText' | 'submatches'> {
  if (line.length <= MAX_LINE_BYTES) return { lineText: line.toString(), submatches }
  const first = submatches[0]?.start ?? 0
  const from = characterStart(line, Math.max(0, first - LINE_LEAD_BYTES))
  const to = characterStart(line, from + MAX_LINE_BYTES)
  const moved = submatches.map(({ start, end }) => ({ start: start - from, end: Math.min(end, to) - from }))
  return { lineText: line.subarray(from, to).toString(), submatches: moved.filter(({ start, end }) => start < end) }
}

function characterStart(line: Buffer, at: number): number {
  let start = at
  while (start < line.length && ((line[start] ?? 0) & 0xc0) === 0x80) start++
  return start
}

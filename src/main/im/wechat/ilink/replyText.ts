/** In code points, which never part a character of two units. */
const DEFAULT_CHUNK_CODE_POINTS = 3500
const FENCE = '```'
/** A fence with its line break, at the head and at the end of a chunk. */
const FENCE_REPAIR_CODE_POINTS = 8

/** An answer in pieces of the size that the chat takes. A block of code that is cut ends and begins again. */
export function chunkWechatText(text: string, maxCodePoints = DEFAULT_CHUNK_CODE_POINTS): string[] {
  if (!Number.isSafeInteger(maxCodePoints) || maxCodePoints < 1) {
    throw new RangeError('maxCodePoints must be a positive integer')
  }
  if (maxCodePoints <= FENCE_REPAIR_CODE_POINTS) return splitRawText(text, maxCodePoints)
  let isInside = false
  return splitRawText(text, maxCodePoints - FENCE_REPAIR_CODE_POINTS).map((piece) => {
    const head = isInside ? `${FENCE}\n` : ''
    if (togglesFence(piece)) isInside = !isInside
    return head + piece + (isInside ? `\n${FENCE}` : '')
  })
}

/** Cuts at a blank where there is one near the end, and never within a run of backticks. */
export function splitRawText(text: string, maxCodePoints: number): string[] {
  const points = Array.from(text)
  const pieces: string[] = []
  for (let start = 0; start < points.length; ) {
    const end = findCut(points, start, maxCodePoints)
    pieces.push(points.slice(start, end).join(''))
    start = end
  }
  return pieces
}

function findCut(points: readonly string[], start: number, maxCodePoints: number): number {
  const furthest = Math.min(start + maxCodePoints, points.length)
  if (furthest === points.length) return furthest
  let cut = furthest
  while (cut > start && (points[cut - 1] === '`' || points[cut] === '`')) cut--
  if (cut === start) cut = furthest
  const nearest = start + Math.floor(0.6 * maxCodePoints)
  for (let softer = cut; softer > nearest; softer--) if (/\s/.test(points[softer - 1] ?? '')) return softer
  return cut
}

const togglesFence = (piece: string): boolean => (piece.match(/^ {0,3}```/gm)?.length ?? 0) % 2 === 1

/** The chat shows marks of Markdown as they are, so they go. What is code keeps them. */
export function filterInlineCodeAware(text: string): string {
  let filtered = ''
  for (let at = 0; ; ) {
    const open = text.indexOf('`', at)
    if (open < 0) return filtered + filterPlainMarkdown(text.slice(at))
    filtered += filterPlainMarkdown(text.slice(at, open))
    let inside = open
    while (text[inside] === '`') inside++
    const marks = text.slice(open, inside)
    const close = text.indexOf(marks, inside)
    if (close < 0) return filtered + text.slice(open)
    at = close + marks.length
    filtered += text.slice(open, at)
  }
}

// Each part of a pattern ends where the next mark stands, so a text without closing marks is read once. Underscores stay:
// they are names more often than marks.
const MARKS: readonly (readonly [pattern: RegExp, text: string])[] = [
  [/^ {0,3}#{1,6} +/gm, ''],
  [/!\[([^[\]\n]*)\]\([^()\s]*\)/g, '$1'],
  [/\[([^[\]\n]+)\]\(([^()\s]+)\)/g, '$1 ($2)'],
  [/\*\*([^*\n]+)\*\*/g, '$1'],
  [/~~([^~\n]+)~~/g, '$1'],
  [/(?<![\w*])\*([^*\s][^*\n]*)\*(?![\w*])/g, '$1'],
]

const filterPlainMarkdown = (text: string): string =>
  MARKS.reduce((left, [pattern, words]) => left.replace(pattern, words), text)

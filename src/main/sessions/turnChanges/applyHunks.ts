import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { linesOf } from './filePatch'

/**
 * The text with the changes made, or undone with `isReversed`; null when they don't fit, because somebody has changed
 * these lines or the ones beside them. Lines that only moved up or down are found.
 */
export function applyHunks(text: string, hunks: readonly DiffHunk[], isReversed: boolean): string | null {
  const lines = linesOf(text)
  const result: string[] = []
  let done = 0
  let shift = 0
  for (const hunk of hunks) {
    const [gone, come] = isReversed ? (['add', 'delete'] as const) : (['delete', 'add'] as const)
    const old = hunk.lines.filter(({ type }) => type !== come).map(textOfLine)
    const start = isReversed ? hunk.newStart : hunk.oldStart
    const expected = (old.length ? start - 1 : start) + shift
    const at = findPlace(lines, old, expected, done, hunk)
    if (at === null) return null
    result.push(...lines.slice(done, at), ...hunk.lines.filter(({ type }) => type !== gone).map(textOfLine))
    done = at + old.length
    shift += at - expected
  }
  return [...result, ...lines.slice(done)].join('')
}

export const textOfLine = ({ content, noTrailingNewLine }: DiffLine) => (noTrailingNewLine ? content : `${content}\n`)

function findPlace(
  lines: readonly string[],
  wanted: readonly string[],
  expected: number,
  from: number,
  { lines: changed }: DiffHunk,
): number | null {
  // A change without lines around it was made where the file begins or ends, and belongs nowhere else.
  const isAtStart = changed[0]?.type !== 'context'
  const isAtEnd = changed.at(-1)?.type !== 'context'
  const last = lines.length - wanted.length
  const fits = (at: number) =>
    at >= from &&
    at <= last &&
    (!isAtStart || at === 0) &&
    (!isAtEnd || at === last) &&
    wanted.every((line, index) => lines[at + index] === line)
  for (let distance = 0; distance <= lines.length; distance++) {
    if (fits(expected + distance)) return expected + distance
    if (fits(expected - distance)) return expected - distance
  }
  return null
}

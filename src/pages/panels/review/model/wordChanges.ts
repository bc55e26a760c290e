import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { diffWordsWithSpace } from 'diff'
import { MAX_MARKED_LINE, MIN_COMMON_RATIO, WORD_DIFF_MS } from '../limits'
import { pairLines } from './diffRows'

/** Characters of a line, the end not included. */
export interface TextRange {
  readonly start: number
  readonly end: number
}

interface WordChanges {
  readonly deleteRanges: readonly TextRange[]
  readonly addRanges: readonly TextRange[]
}

/** What differs between a line and the one that took its place; null where marks would not help to read them. */
export function wordChanges(
  deleted: string,
  added: string,
  { maxLineLength = MAX_MARKED_LINE, minCommonRatio = MIN_COMMON_RATIO } = {},
): WordChanges | null {
  if (!deleted || !added || deleted === added) return null
  if (deleted.length > maxLineLength || added.length > maxLineLength) return null
  const parts = diffWordsWithSpace(deleted, added, { timeout: WORD_DIFF_MS })
  if (!parts) return null
  const deleteRanges: TextRange[] = []
  const addRanges: TextRange[] = []
  let oldAt = 0
  let newAt = 0
  let common = 0
  for (const { value, removed, added: isAdded } of parts) {
    if (removed) {
      extend(deleteRanges, oldAt, value.length)
      oldAt += value.length
    } else if (isAdded) {
      extend(addRanges, newAt, value.length)
      newAt += value.length
    } else {
      oldAt += value.length
      newAt += value.length
      common += value.length
    }
  }
  if (common / Math.max(deleted.length, added.length) < minCommonRatio) return null
  return { deleteRanges, addRanges }
}

/** Ranges that touch become one. */
function extend(ranges: TextRange[], start: number, length: number): void {
  const last = ranges.at(-1)
  if (last?.end === start) ranges[ranges.length - 1] = { start: last.start, end: start + length }
  else ranges.push({ start, end: start + length })
}

const NONE: readonly TextRange[] = []
const partners = new WeakMap<DiffHunk, ReadonlyMap<DiffLine, DiffLine>>()
const changes = new WeakMap<DiffLine, readonly TextRange[]>()

/** The changed words of one line. They are looked for when the line comes into sight, so that no file is too long. */
export function changedWords(hunk: DiffHunk, line: DiffLine): readonly TextRange[] {
  if (line.type === 'context') return NONE
  const known = changes.get(line)
  if (known) return known
  let pairs = partners.get(hunk)
  if (!pairs) {
    pairs = new Map(
      pairLines(hunk).flatMap(([left, right]): [DiffLine, DiffLine][] =>
        left && right && left !== right
          ? [
              [left, right],
              [right, left],
            ]
          : [],
      ),
    )
    partners.set(hunk, pairs)
  }
  const partner = pairs.get(line)
  const [old, now] = line.type === 'delete' ? [line, partner] : [partner, line]
  const found = old && now ? wordChanges(old.content, now.content) : null
  changes.set(line, (line.type === 'delete' ? found?.deleteRanges : found?.addRanges) ?? NONE)
  if (partner) changes.set(partner, (line.type === 'delete' ? found?.addRanges : found?.deleteRanges) ?? NONE)
  return changes.get(line) ?? NONE
}

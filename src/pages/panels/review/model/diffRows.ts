import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'

export type ViewMode = 'unified' | 'split'

/** A row of a file's diff. The first row of each hunk is where the actions for the hunk are offered. */
export type ReviewDiffRow =
  | { readonly type: 'separator'; readonly key: string; readonly hunk: DiffHunk; readonly count: number }
  | {
      readonly type: 'line'
      readonly key: string
      readonly hunk: DiffHunk
      readonly line: DiffLine
      readonly startsHunk: boolean
    }
  | {
      readonly type: 'split-line'
      readonly key: string
      readonly hunk: DiffHunk
      readonly left: DiffLine | null
      readonly right: DiffLine | null
      readonly startsHunk: boolean
    }

/** Either side is missing where the other one has more lines. A context line stands on both. */
export type LinePair = readonly [left: DiffLine | null, right: DiffLine | null]

/** Each deleted line beside the added line that took its place: the first beside the first, and so on. */
export function pairLines({ lines }: DiffHunk): readonly LinePair[] {
  const pairs: LinePair[] = []
  let deleted: DiffLine[] = []
  let added: DiffLine[] = []
  const endBlock = () => {
    const count = Math.max(deleted.length, added.length)
    for (let i = 0; i < count; i++) pairs.push([deleted[i] ?? null, added[i] ?? null])
    deleted = []
    added = []
  }
  for (const line of lines) {
    if (line.type === 'delete') deleted.push(line)
    else if (line.type === 'add') added.push(line)
    else {
      endBlock()
      pairs.push([line, line])
    }
  }
  endBlock()
  return pairs
}

const known = { unified: new WeakMap<object, readonly ReviewDiffRow[]>(), split: new WeakMap() } as const

/** The rows of a file, the same ones for the same hunks. */
export function diffRows(hunks: readonly DiffHunk[], mode: ViewMode): readonly ReviewDiffRow[] {
  let rows: readonly ReviewDiffRow[] | undefined = known[mode].get(hunks)
  if (!rows) {
    const gaps = hiddenLines(hunks)
    rows = hunks.flatMap((hunk, index) => {
      const count = gaps[index] ?? 0
      const separator: readonly ReviewDiffRow[] =
        count > 0 ? [{ type: 'separator', key: `separator-${hunk.index}`, hunk, count }] : []
      return [...separator, ...(mode === 'unified' ? unifiedRows(hunk) : splitRows(hunk))]
    })
    known[mode].set(hunks, rows)
  }
  return rows
}

function unifiedRows(hunk: DiffHunk): readonly ReviewDiffRow[] {
  return hunk.lines.map((line, place) => ({
    type: 'line',
    key: `line-${hunk.index}-${line.index}`,
    hunk,
    line,
    startsHunk: place === 0,
  }))
}

function splitRows(hunk: DiffHunk): readonly ReviewDiffRow[] {
  return pairLines(hunk).map(([left, right], place) => ({
    type: 'split-line',
    key:
      left === right
        ? `split-context-${hunk.index}-${left?.index}`
        : `split-change-${hunk.index}-${left?.index ?? 'x'}-${right?.index ?? 'x'}`,
    hunk,
    left,
    right,
    startsHunk: place === 0,
  }))
}

/** How many unchanged lines are left out before each hunk. */
function hiddenLines(hunks: readonly DiffHunk[]): readonly number[] {
  let end = 1
  return hunks.map(({ newStart, newLines }) => {
    // Without lines on this side git names the line before.
    const start = newLines > 0 ? newStart : newStart + 1
    const count = Math.max(0, start - end)
    end = start + newLines
    return count
  })
}

/** How many rows there will be, without making them. Counting stops above the limit. */
export function countDiffRows(hunks: readonly DiffHunk[], mode: ViewMode, limit = Number.POSITIVE_INFINITY): number {
  let count = hiddenLines(hunks).filter((lines) => lines > 0).length
  for (const { lines } of hunks) {
    let deleted = 0
    let added = 0
    for (const { type } of lines) {
      if (count > limit) return count
      if (mode === 'unified') count++
      else if (type === 'delete') count += ++deleted > added ? 1 : 0
      else if (type === 'add') count += ++added > deleted ? 1 : 0
      else {
        count++
        deleted = 0
        added = 0
      }
    }
  }
  return count
}

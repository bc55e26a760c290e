import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'

/** Lines that the user has chosen to stage or to discard by themselves. They lie in one hunk. */
export interface ChosenLines {
  readonly fileKey: string
  readonly hunk: DiffHunk
  readonly lines: ReadonlySet<number>
  /** Where a range begins that is chosen with the Shift key. */
  readonly anchor: number
}

/** Takes lines into the choice, or out of it when all of them are in it. Another hunk begins a new choice. */
export function toggleLines(
  chosen: ChosenLines | null,
  fileKey: string,
  hunk: DiffHunk,
  lines: readonly DiffLine[],
): ChosenLines | null {
  const [first] = lines
  if (!first) return chosen
  const before = chosen?.fileKey === fileKey && chosen.hunk === hunk ? chosen.lines : new Set<number>()
  const next = new Set(before)
  const isTaken = lines.every(({ index }) => before.has(index))
  for (const { index } of lines) {
    if (isTaken) next.delete(index)
    else next.add(index)
  }
  return next.size ? { fileKey, hunk, lines: next, anchor: first.index } : null
}

/** Chooses everything that has changed between the anchor and this line. */
export function extendLines(
  chosen: ChosenLines | null,
  fileKey: string,
  hunk: DiffHunk,
  to: number,
): ChosenLines | null {
  const anchor = chosen?.fileKey === fileKey && chosen.hunk === hunk ? chosen.anchor : to
  const [first, last] = anchor < to ? [anchor, to] : [to, anchor]
  const lines = new Set(hunk.selectableLines.filter((index) => index >= first && index <= last))
  return lines.size ? { fileKey, hunk, lines, anchor } : null
}

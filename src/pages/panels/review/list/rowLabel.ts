/*
 * Builds the ARIA attributes of a list row from its kind, so that a flat list can be announced as
 * a tree with headings, files and what stands below them. rowLabel settles the level and the
 * states, while the small functions below it word the name, place and state of a file and the text
 * of a line. Paths go through visibleText before they are spoken.
 */
import type { DiffLine, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { visibleText } from '../../../common/visibleText'
import type { Translate } from '../../../texts'
import { shownText } from '../diff/LineColors'
import type { ListRow } from '../model/listRows'

interface RowLabel {
  readonly 'aria-level'?: number
  readonly 'aria-label'?: string
  readonly 'aria-expanded'?: boolean
  readonly 'aria-selected'?: boolean
}

/** What a screen reader says about a row: file, state and counts, or the line with what has happened to it. */
export function rowLabel(row: ListRow, isChosen: (line: DiffLine) => boolean, t: Translate): RowLabel {
  if (row.kind === 'section') {
    const { id, fileCount, additions, deletions } = row.section
    const name = t(`rightSidebar.review.sections.${id}`)
    return {
      'aria-level': 1,
      'aria-label': t('rightSidebar.review.sectionLabel', { name, count: fileCount, additions, deletions }),
    }
  }
  // Only what is uncommitted has headings above its files.
  const level = row.section.id === 'staged' || row.section.id === 'unstaged' ? 2 : 1
  if (row.kind === 'file') {
    const { additions, deletions } = row.diff
    // A file at the root has an empty place, which is dropped here so that no stray comma is left.
    const file = [fileName(row.diff), filePlace(row.diff, t), fileState(row.diff, t)].filter(Boolean).join(', ')
    return {
      'aria-level': level,
      'aria-expanded': row.isOpen,
      'aria-label': t('rightSidebar.review.file.label', { file, additions, deletions }),
    }
  }
  if (row.kind === 'instead' || row.kind === 'rest') return { 'aria-level': level + 1 }
  const { row: diffRow } = row
  if (diffRow.type === 'separator') return {}
  const lines = diffRow.type === 'line' ? [diffRow.line] : [diffRow.left, diffRow.right]
  // In split view a context line is the same object on both sides, so the Set keeps it once; null
  // stands for an empty side.
  const distinct = [...new Set(lines)].filter((line) => line !== null)
  // The row is selected only when all its changed lines are chosen. Without such lines the
  // attribute is left out, because every() on an empty list would say true.
  const changed = distinct.filter(({ selectable }) => selectable)
  return {
    'aria-level': level + 1,
    'aria-label': distinct.map((line) => lineLabel(line, t)).join('. '),
    ...(changed.length > 0 && { 'aria-selected': changed.every(isChosen) }),
  }
}

export function fileName({ path }: ReviewFileDiff): string {
  return visibleText(path.slice(path.lastIndexOf('/') + 1))
}

/** The folder of a file, or where it came from. */
export function filePlace({ path, oldPath }: ReviewFileDiff, t: Translate): string {
  if (oldPath !== null && oldPath !== path)
    return t('rightSidebar.review.file.movedFrom', { path: visibleText(oldPath) })
  // Without a slash lastIndexOf gives -1, which slice would count from the end; as 0 it makes the
  // folder of "a.ts" empty, while "src/x/a.ts" gives "src/x".
  return visibleText(path.slice(0, Math.max(0, path.lastIndexOf('/'))))
}

export function fileState({ status, hasConflict }: ReviewFileDiff, t: Translate): string {
  return t(`rightSidebar.review.file.states.${hasConflict ? 'conflict' : status}`)
}

const LONGEST_LABEL = 300

function lineLabel(line: DiffLine, t: Translate): string {
  const text = shownText(line).slice(0, LONGEST_LABEL).trim()
  // The number in the new text comes first; the old one is used where there is none.
  const number = line.newLineNumber ?? line.oldLineNumber ?? 0
  return t(`rightSidebar.review.line.${line.type}`, { line: number, text })
}

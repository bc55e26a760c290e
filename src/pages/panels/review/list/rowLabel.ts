import type { DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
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
      'aria-expanded': true,
      'aria-label': t('rightSidebar.review.sectionLabel', { name, count: fileCount, additions, deletions }),
    }
  }
  if (row.kind === 'file') {
    const { path, status, hasConflict, additions, deletions } = row.diff
    const state = t(`rightSidebar.review.file.states.${hasConflict ? 'conflict' : status}`)
    return {
      'aria-level': 2,
      'aria-expanded': row.isOpen,
      'aria-label': t('rightSidebar.review.file.label', { path, state, additions, deletions }),
    }
  }
  if (row.kind === 'instead') return { 'aria-level': 3 }
  const { row: diffRow } = row
  if (diffRow.type === 'separator') return {}
  const lines = diffRow.type === 'line' ? [diffRow.line] : [diffRow.left, diffRow.right]
  const distinct = [...new Set(lines)].filter((line) => line !== null)
  const changed = distinct.filter(({ selectable }) => selectable)
  return {
    'aria-level': 3,
    'aria-label': distinct.map((line) => lineLabel(line, t)).join('. '),
    ...(changed.length > 0 && { 'aria-selected': changed.every(isChosen) }),
  }
}

const LONGEST_LABEL = 300

function lineLabel(line: DiffLine, t: Translate): string {
  const text = shownText(line).slice(0, LONGEST_LABEL).trim()
  const number = line.newLineNumber ?? line.oldLineNumber ?? 0
  return t(`rightSidebar.review.line.${line.type}`, { line: number, text })
}

/*
 * Draws one row of a diff as a separator, a single unified line or an old and a new side next to
 * each other, and tells which of its lines can be chosen. Colours are only looked up here and
 * nothing subscribes to LineColors, so whoever renders the rows has to render them again when new
 * colours come in.
 */
import type { DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import type { ReviewDiffRow } from '../model/diffRows'
import { DiffLineText } from './DiffLineText'
import styles from './diff.module.css'
import type { LineColors } from './LineColors'

interface DiffRowProps {
  readonly row: ReviewDiffRow
  readonly colors: LineColors
  readonly isChosen: (line: DiffLine) => boolean
}

/** One row of a file's changes. */
export function DiffRow({ row, colors, isChosen }: DiffRowProps) {
  const t = useText()
  if (row.type === 'separator') {
    return (
      <span className={styles.separator}>
        <span>{t('rightSidebar.review.unchanged', { count: row.count })}</span>
        <span className={styles.section}>{row.hunk.section}</span>
      </span>
    )
  }
  const { hunk } = row
  // A unified row passes 'both' and gets the two number columns, while a split side gets just its
  // own. A null line gives an empty side.
  const side = (line: DiffLine | null, number: 'old' | 'new' | 'both') => {
    if (!line) return <span className={classNames(styles.side, styles.absent)} />
    const { type, oldLineNumber, newLineNumber } = line
    return (
      <span
        className={classNames(styles.side, styles[type])}
        // An unchanged line stands on both sides, but is read once.
        aria-hidden={(number === 'new' && type === 'context') || undefined}
        data-chosen={isChosen(line) || undefined}
      >
        <span className={styles.gutter} data-line={line.index} data-both={number === 'both' || undefined}>
          {number !== 'new' && <span className={styles.oldNumber} data-drawn={oldLineNumber ?? ''} />}
          {number !== 'old' && <span className={styles.newNumber} data-drawn={newLineNumber ?? ''} />}
          <span className={styles.sign} data-drawn={SIGNS[type]} />
        </span>
        <span className={styles.text} data-selectable>
          <DiffLineText hunk={hunk} line={line} colors={colors.of(hunk, line)} />
        </span>
      </span>
    )
  }
  if (row.type === 'line') return side(row.line, 'both')
  return (
    <span className={styles.split}>
      {side(row.left, 'old')}
      {side(row.right, 'new')}
    </span>
  )
}

/**
 * Signs and line numbers go into data-drawn attributes and not into text nodes, so they are no
 * part of the row's text. The minus is the mathematical sign, not a hyphen.
 */
const SIGNS = { add: '+', delete: '−', context: ' ' } as const

/** The lines of a row that can be chosen. */
export function changedLines(row: ReviewDiffRow): readonly DiffLine[] {
  if (row.type === 'separator') return []
  const lines = row.type === 'line' ? [row.line] : [row.left, row.right]
  // Null sides have to go first, since the second filter reads a field of each line.
  return lines.filter((line) => line !== null).filter(({ selectable }) => selectable)
}

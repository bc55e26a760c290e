import type { DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { memo, type ReactNode } from 'react'
import { useText } from '../../../texts'
import { classNames } from '../../../ui/classNames'
import { DiffRow } from '../diff/DiffRow'
import type { LineColors } from '../diff/LineColors'
import type { ListRow } from '../model/listRows'
import type { RowAction } from './DiffList'
import { FileRow } from './FileRow'
import styles from './list.module.css'
import { RowButtons } from './RowButtons'
import { rowLabel } from './rowLabel'
import { digitsOf } from './rowMeasures'
import { SectionRow } from './SectionRow'
import type { ChosenLines } from './selection'

interface ListRowViewProps {
  readonly id: string
  readonly row: ListRow
  readonly place: number
  /** Null for the heading that stays at the top. */
  readonly start: number | null
  readonly measure: (element: HTMLElement | null) => void
  readonly isCursor: boolean
  readonly actions: readonly RowAction[]
  /** When they are in the hunk of this row. */
  readonly chosen: ChosenLines | null
  readonly colors: LineColors
  /** Another one means that there may be new colours. */
  readonly colorsVersion: number
  readonly renderInstead: ((row: Extract<ListRow, { kind: 'instead' }>) => ReactNode) | null
}

/** One row of the long list; drawn again only when something about it has changed. */
export const ListRowView = memo(function ListRowView(props: ListRowViewProps) {
  const { id, row, place, start, measure, isCursor, actions, chosen, colors, renderInstead } = props
  const t = useText()
  const isChosen = ({ index }: DiffLine) => chosen?.lines.has(index) ?? false
  return (
    <div
      ref={measure}
      id={id}
      role={row.kind === 'diff' && row.row.type === 'separator' ? 'presentation' : 'treeitem'}
      {...rowLabel(row, isChosen, t)}
      data-index={place}
      data-cursor={isCursor || undefined}
      className={classNames(styles.row, styles[row.kind], start === null && styles.sticky)}
      style={{
        ...(start !== null && { transform: `translateY(${start}px)` }),
        ...(row.kind === 'diff' && { '--digits': digitsOf(row) }),
      }}
    >
      {row.kind === 'section' && <SectionRow section={row.section} actions={actions} isCursor={isCursor} />}
      {row.kind === 'file' && <FileRow diff={row.diff} isOpen={row.isOpen} actions={actions} isCursor={isCursor} />}
      {row.kind === 'instead' && <div className={styles.insideView}>{renderInstead?.(row)}</div>}
      {row.kind === 'rest' && <p className={styles.rest}>{t('rightSidebar.review.notListed', { count: row.count })}</p>}
      {row.kind === 'diff' && <DiffRow row={row.row} colors={colors} isChosen={isChosen} />}
      {/* What can be done with a hunk stands over the end of its first row. */}
      {row.kind === 'diff' && actions.length > 0 && (
        <span className={styles.hunkActions}>
          <RowButtons actions={actions} isCursor={isCursor} />
        </span>
      )}
    </div>
  )
})

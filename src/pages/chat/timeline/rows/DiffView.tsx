import { useMemo, useState } from 'react'
import { useText } from '../../../texts'
import { Button } from '../../../ui/Button'
import { classNames } from '../../../ui/classNames'
import { type DiffRow, type FileDiff, wordChanges } from '../model/fileDiffs'
import styles from './toolDiff.module.css'

const FIRST_ROWS = 120

interface DiffViewProps {
  readonly diff: FileDiff
  /** The user decides about it: no line and no end of a line is out of sight. */
  readonly isDecided?: boolean
}

/** The changed lines of one file, with what changed within them. */
export function DiffView({ diff, isDecided = false }: DiffViewProps) {
  const t = useText()
  const [isOpen, setWhole] = useState(diff.rows.length <= FIRST_ROWS * 1.25)
  const isWhole = isOpen || isDecided
  const rows = isWhole ? diff.rows : diff.rows.slice(0, FIRST_ROWS)
  const words = useMemo(() => wordChanges(rows), [rows])
  const hasNumbers = diff.rows.some(({ lineNumber }) => lineNumber !== undefined)
  const piecesOf = (row: DiffRow) =>
    words.get(row)?.map(([text, changed], index) =>
      changed ? (
        // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no identity but their place
        <mark key={index}>{text}</mark>
      ) : (
        text
      ),
    )
  return (
    <div className={classNames(styles.diff, isDecided && styles.wrapped)} data-selectable>
      <pre>
        {rows.map((row, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines have no identity but their place
          <span key={index} className={classNames(styles.row, styles[row.type])}>
            {hasNumbers && <span className={styles.number}>{row.lineNumber}</span>}
            <span className={styles.sign}>{SIGNS[row.type]}</span>
            <span>
              {row.skipped ? t('chat.work.unchangedLines', { count: row.skipped }) : (piecesOf(row) ?? row.text)}
              {'\n'}
            </span>
          </span>
        ))}
      </pre>
      {!isWhole && (
        <Button size="small" variant="quiet" onClick={() => setWhole(true)}>
          {t('chat.showAllLines', { count: diff.rows.length })}
        </Button>
      )}
    </div>
  )
}

const SIGNS = { add: '+', del: '−', ctx: ' ', gap: '⋯' } as const

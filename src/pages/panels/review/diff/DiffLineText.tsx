/*
 * Draws the text of one diff line. The cut text, the syntax colours and the changed ranges go
 * through linePieces, changed pieces are put in a mark, and short notes on what the text does not
 * show follow. The memo compares hunk, line and colors by identity, so a change to one of them has
 * to come as a new object.
 */
import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { memo } from 'react'
import { useText } from '../../../texts'
import { MAX_SHOWN_CHARACTERS } from '../limits'
import { linePieces } from '../model/linePieces'
import { changedWords } from '../model/wordChanges'
import { type HighlightedLine, Line } from './coloring'
import styles from './diff.module.css'
import { shownText } from './LineColors'

interface DiffLineTextProps {
  readonly hunk: DiffHunk
  readonly line: DiffLine
  readonly colors: HighlightedLine | undefined
}

/** The text of a line with its colours and its changed words. */
export const DiffLineText = memo(function DiffLineText({ hunk, line, colors }: DiffLineTextProps) {
  const t = useText()
  const whole = shownText(line)
  // Only the drawn text is cut; the ranges below come from the line itself.
  const text = whole.slice(0, MAX_SHOWN_CHARACTERS)
  const ranges = changedWords(hunk, line)
  // A range that ends past the shown text covers the carriage return that shownText took off. For
  // 'abc\r' the shown length is 3, so a range ending at 4 brings out the sign for it.
  const hasOtherEnd = ranges.some(({ end }) => end > whole.length)
  return (
    <>
      {linePieces(text, colors, ranges).map(({ isChanged, tokens }, index) =>
        isChanged ? (
          // biome-ignore lint/suspicious/noArrayIndexKey: pieces have no identity but their place
          <mark key={index}>
            <Tokens tokens={tokens} />
          </mark>
        ) : (
          // biome-ignore lint/suspicious/noArrayIndexKey: see above
          <Tokens key={index} tokens={tokens} />
        ),
      )}
      {hasOtherEnd && <mark className={styles.aside}>␍</mark>}
      {whole.length > text.length && (
        <span className={styles.aside}>
          {' '}
          {t('rightSidebar.review.line.more', { count: whole.length - text.length })}
        </span>
      )}
      {line.noTrailingNewLine && (
        <span className={styles.aside}> {t('rightSidebar.review.line.noTrailingNewLine')}</span>
      )}
      {'\n'}
    </>
  )
})

/**
 * Without a Line component the tokens are joined to plain text, so the line can still be read.
 */
function Tokens({ tokens }: { readonly tokens: HighlightedLine }) {
  return Line ? <Line line={tokens} /> : tokens.map(([text]) => text).join('')
}

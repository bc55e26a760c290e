/*
 * Shows a line of text in place of a file's diff: that it is being read, that reading failed, with
 * a retry, or why there are no lines.
 */
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Spinner } from '../../ui/Spinner'
import styles from './review.module.css'

interface FileNoteProps {
  readonly diff: ReviewFileDiff
  readonly what: 'reading' | 'failed' | 'note'
  readonly onRetry: () => void
}

/** Stands where a file has no lines to show. */
export function FileNote({ diff, what, onRetry }: FileNoteProps) {
  const t = useText()
  if (what === 'reading') {
    return (
      <p className={styles.note}>
        <Spinner size={14} />
        {t('rightSidebar.review.reading')}
      </p>
    )
  }
  if (what === 'failed') {
    return (
      <p className={styles.note}>
        {t('rightSidebar.review.fileFailed')}
        <Button size="small" onClick={onRetry}>
          {t('rightSidebar.review.retry')}
        </Button>
      </p>
    )
  }
  return <p className={styles.note}>{t(`rightSidebar.review.note.${noteOf(diff)}`, modesOf(diff))}</p>
}

/**
 * The first match wins, so the kind of the diff goes before a move, and a move before a changed
 * mode. A file that was both moved and given a new mode is reported as moved.
 */
function noteOf({ kind, status, oldPath, path, mode }: ReviewFileDiff) {
  if (kind === 'submodule') return status === 'untracked' ? 'repository' : kind
  if (kind === 'binary') return kind
  if (kind === 'too-large' || kind === 'large-text') return 'tooLarge'
  if (kind === 'unrenderable') return 'unrenderable'
  if (oldPath !== null && oldPath !== path) return 'onlyMoved'
  // Both modes must be known: "100644" to "100755" counts as a change, null to "100644" doesn't.
  if (mode.old !== null && mode.new !== null && mode.old !== mode.new) return 'onlyMode'
  return status === 'added' || status === 'untracked' || status === 'deleted' ? 'emptyFile' : 'onlyWhitespace'
}

/**
 * Goes along with every note, so an unknown mode becomes an empty text.
 */
const modesOf = ({ mode }: ReviewFileDiff) => ({ old: mode.old ?? '', new: mode.new ?? '' })

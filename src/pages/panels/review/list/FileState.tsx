/*
 * Marks a file with a single sign for its state and gives the full wording as a tooltip.
 */
import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { useText } from '../../../texts'
import styles from './list.module.css'
import { fileState } from './rowLabel'

const LETTERS = { added: 'A', modified: 'M', deleted: 'D', renamed: 'R', copied: 'C', untracked: 'N' } as const

/** One letter for what has happened to a file. */
export function FileState({ diff }: { readonly diff: ReviewFileDiff }) {
  const t = useText()
  // A conflict goes before the status: a modified file that has one shows '!' and not 'M'.
  const { status, hasConflict } = diff
  return (
    <span
      className={styles.state}
      data-state={hasConflict ? 'conflict' : status}
      data-drawn={hasConflict ? '!' : LETTERS[status]}
      title={fileState(diff, t)}
    />
  )
}

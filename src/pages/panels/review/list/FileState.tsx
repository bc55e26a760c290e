import type { ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { useText } from '../../../texts'
import styles from './list.module.css'

const LETTERS = { added: 'A', modified: 'M', deleted: 'D', renamed: 'R', copied: 'C', untracked: 'N' } as const

/** One letter for what has happened to a file. */
export function FileState({ diff: { status, hasConflict } }: { readonly diff: ReviewFileDiff }) {
  const t = useText()
  const state = hasConflict ? 'conflict' : status
  return (
    <span className={styles.state} data-state={state} title={t(`rightSidebar.review.file.states.${state}`)}>
      {hasConflict ? '!' : LETTERS[status]}
    </span>
  )
}

/*
 * Renders the body of the question asked before a worktree is deleted. It takes the loss object
 * apart into counted lines for files and commits, with the file names below their count. The line
 * about the branch appears in every case, after the others.
 */
import type { WorktreeLoss } from '@marnu/maker-shared/channels'
import { FileNames } from '../../common/FileNames'
import { useText } from '../../texts'
import styles from './worktrees.module.css'

interface LossListProps {
  readonly loss: WorktreeLoss
  readonly branch: string
  /** Of the sessions that still work there. */
  readonly titles: string
}

/** What goes for good with a worktree. */
export function LossList({ loss, branch, titles }: LossListProps) {
  const t = useText()
  const { files, fileCount, commitCount, hasUnlisted } = loss
  // Unlisted losses count too: with 0 files, 0 commits and hasUnlisted true, the line about losing
  // nothing stays away and the one about unlisted things appears.
  const losesNothing = fileCount === 0 && commitCount === 0 && !hasUnlisted
  return (
    <div className={styles.loss}>
      {titles && <span>{t('worktreeSettings.loss.sessions', { titles })}</span>}
      {losesNothing && <span>{t('worktreeSettings.loss.nothing')}</span>}
      {fileCount > 0 && (
        <>
          <span>{t('worktreeSettings.loss.files', { count: fileCount })}</span>
          <FileNames files={files} />
        </>
      )}
      {commitCount > 0 && <span>{t('worktreeSettings.loss.commits', { count: commitCount })}</span>}
      {hasUnlisted && <span>{t('worktreeSettings.loss.unlisted')}</span>}
      <span>{t('worktreeSettings.loss.branch', { branch })}</span>
    </div>
  )
}

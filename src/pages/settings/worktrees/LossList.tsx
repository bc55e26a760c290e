import type { WorktreeLoss } from '@marnu/maker-shared/channels'
import { visibleText } from '../../common/visibleText'
import { useText } from '../../texts'
import styles from './worktrees.module.css'

interface LossListProps {
  readonly loss: WorktreeLoss
  readonly branch: string
  /** Of the sessions that still work there. */
  readonly titles: string
}

/** What goes for good with a worktree. It stands in a question, so it is made of lines alone. */
export function LossList({ loss, branch, titles }: LossListProps) {
  const t = useText()
  const { files, fileCount, commitCount, hasUnlisted } = loss
  const losesNothing = fileCount === 0 && commitCount === 0 && !hasUnlisted
  return (
    <span className={styles.loss}>
      {titles && <span>{t('worktreeSettings.loss.sessions', { titles })}</span>}
      {losesNothing && <span>{t('worktreeSettings.loss.nothing')}</span>}
      {fileCount > 0 && (
        <>
          <span>{t('worktreeSettings.loss.files', { count: fileCount })}</span>
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a long list is read with the arrow keys. */}
          <span tabIndex={0} className={styles.files}>
            {files.map((file) => (
              <bdi key={file} title={visibleText(file)}>
                {visibleText(file)}
              </bdi>
            ))}
          </span>
        </>
      )}
      {commitCount > 0 && <span>{t('worktreeSettings.loss.commits', { count: commitCount })}</span>}
      {hasUnlisted && <span>{t('worktreeSettings.loss.unlisted')}</span>}
      <span>{t('worktreeSettings.loss.branch', { branch })}</span>
    </span>
  )
}

/*
 * Turns a problem of the store into an alert with a title, details and a button to dismiss it.
 * Only the kind 'failed' carries details; the others have a fixed text chosen by their kind.
 */
import { CircleAlert, RefreshCw, X } from 'lucide-react'
import { visibleText } from '../../../common/visibleText'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import type { ReviewProblem } from '../ReviewStore'
import styles from './writing.module.css'

const MAX_NAMED = 5

/** Why something was not done, in git's own words where there are any. */
export function ProblemBanner({
  problem,
  onDismiss,
}: {
  readonly problem: ReviewProblem
  readonly onDismiss: () => void
}) {
  const t = useText()
  const { title, details } = describe()
  return (
    <div role="alert" className={styles.problem} data-kind={problem.kind}>
      {problem.kind === 'stale' ? <RefreshCw size={15} /> : <CircleAlert size={15} />}
      <div className={styles.problemText}>
        <strong>{title}</strong>
        {details.map((text) => (
          <pre key={text} data-selectable>
            {text}
          </pre>
        ))}
      </div>
      <IconButton label={t('ui.dismiss')} icon={<X size={14} />} onClick={onDismiss} />
    </div>
  )

  function describe(): { readonly title: string; readonly details: readonly string[] } {
    if (problem.kind !== 'failed') return { title: t(`rightSidebar.review.actions.${problem.kind}`), details: [] }
    const { text, summary } = problem
    // The first line becomes the title and the rest a detail: 'a', 'b' and 'c' on three lines give
    // the title 'a' and one block with 'b' and 'c'. Without any text the title tells the counts
    // instead.
    const [firstLine = '', ...others] = (text ?? '').split('\n')
    // Of eight failed files five are named, while the counts below still say eight.
    const failed = summary?.failed.slice(0, MAX_NAMED) ?? []
    const counts = { succeeded: summary?.succeeded.length ?? 0, failed: summary?.failed.length ?? 0 }
    return {
      title: firstLine || t('rightSidebar.review.actions.partialFailure', counts),
      details: [
        others.join('\n').trim(),
        ...failed.map(({ path, stderr, error }) => `${visibleText(path)}: ${stderr || error}`),
      ].filter(Boolean),
    }
  }
}

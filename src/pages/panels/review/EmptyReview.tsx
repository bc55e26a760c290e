/*
 * Picks the message for a review without changes, from the most specific cause to the plainest. A
 * reason why the repository can't be reviewed comes first, then a failed read, and both offer a
 * retry. Otherwise the view is simply empty and offers up to two other sources, which go back to
 * the owner through a callback.
 */
import { FileCheck2, FolderGit2, TriangleAlert } from 'lucide-react'
import type { ReviewSource } from '../../common/openReview'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { branchMessage } from './model/branchMessage'
import type { ReviewState } from './ReviewStore'

interface EmptyReviewProps {
  readonly state: ReviewState
  readonly onShow: (source: ReviewSource) => void
  readonly onRetry: () => void
}

/** Why there are no changes to see, and where some could be. */
export function EmptyReview({ state, onShow, onRetry }: EmptyReviewProps) {
  const t = useText()
  const { source, data, comparison, failure } = state
  const scope = data?.scope
  // Turns skip this check, so their view can still report a failure or be empty when the
  // repository is unavailable.
  if (source.kind !== 'turns' && scope?.disabledReason) {
    return (
      <EmptyState
        compact
        icon={<FolderGit2 size={24} />}
        title={t(`rightSidebar.review.disabled.${scope.disabledReason}.title`)}
        text={t(`rightSidebar.review.disabled.${scope.disabledReason}.text`)}
        actions={<Button onClick={onRetry}>{t('rightSidebar.review.retry')}</Button>}
      />
    )
  }
  if (failure !== null) {
    return (
      <EmptyState
        compact
        icon={<TriangleAlert size={24} />}
        title={t('rightSidebar.review.failed')}
        text={describeFailure(failure)}
        actions={<Button onClick={onRetry}>{t('rightSidebar.review.retry')}</Button>}
      />
    )
  }
  // Only a branch comparison carries a warning, which then replaces the usual text.
  const warning = comparison?.kind === 'branch' ? comparison.branch.warning : null
  // While the scope is unknown, every other source is offered; once it is known to have no
  // repository, only turns are. From a commit all three remain, and the cut to two below drops the
  // branch.
  const others = (
    [
      { kind: 'working-tree' },
      { kind: 'turns', changeSetIds: [] },
      { kind: 'branch', baseRef: null },
    ] satisfies readonly ReviewSource[]
  ).filter(({ kind }) => kind !== source.kind && (kind === 'turns' || !scope || scope.repoRoot !== null))
  return (
    <EmptyState
      compact
      icon={<FileCheck2 size={24} />}
      title={t(`rightSidebar.review.empty.${source.kind}.title`)}
      text={warning ? branchMessage(warning, t) : t(`rightSidebar.review.empty.${source.kind}.text`)}
      actions={others.slice(0, 2).map((other) => (
        <Button key={other.kind} size="small" onClick={() => onShow(other)}>
          {t(`rightSidebar.review.showSource.${other.kind}`)}
        </Button>
      ))}
    />
  )
}

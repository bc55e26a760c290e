/*
 * Turns a comparison into the choices of one ChoicePicker: bases for a branch, commits, or turns.
 * A choice goes back through onShow as a source of the same kind. Where there is nothing to choose
 * from, no picker is drawn.
 */
import type { ReviewSource } from '../../../common/openReview'
import { currentLocale, useText } from '../../../texts'
import type { Comparison } from '../ReviewStore'
import { ChoicePicker } from './ChoicePicker'

interface ComparisonPickerProps {
  readonly comparison: Comparison
  readonly onShow: (source: ReviewSource) => void
}

/** Which base, commit or turn is looked at. */
export function ComparisonPicker({ comparison, onShow }: ComparisonPickerProps) {
  const t = useText()
  if (comparison.kind === 'branch') {
    const { candidates, baseRef } = comparison.branch
    if (!candidates.length) return null
    return (
      <ChoicePicker
        label={t('rightSidebar.review.branch.comparedWith')}
        choices={candidates.map(({ refName, staleRisk }) => ({
          id: refName,
          name: refName,
          ...(staleRisk && { detail: t('rightSidebar.review.branch.mayBeOld') }),
        }))}
        chosenId={baseRef}
        onChoose={(refName) => onShow({ kind: 'branch', baseRef: refName })}
      />
    )
  }
  if (comparison.kind === 'commit') {
    const { list, commit } = comparison
    // The commit on show can be outside the list. It is then put in front under its shortened id,
    // so that the picker has an entry to mark as chosen.
    const isListed = list.commits.some(({ oid }) => oid === commit?.commitOid)
    const [shortOid] = [commit?.commitOid.slice(0, 10) ?? '']
    return commit ? (
      <ChoicePicker
        label={t('rightSidebar.review.commitLabel')}
        choices={[
          ...(isListed ? [] : [{ id: commit.commitOid, name: shortOid }]),
          ...list.commits.map(({ oid, subject, committedAt }) => ({
            id: oid,
            name: subject || oid.slice(0, 10),
            detail: timeLabel(Date.parse(committedAt)),
          })),
        ]}
        chosenId={commit.commitOid}
        onChoose={(commitOid) => onShow({ kind: 'commit', commitOid })}
      />
    ) : null
  }
  // Turns without files are left out, and the last of the rest comes first.
  const turns = comparison.all.filter(({ fileCount }) => fileCount > 0).toReversed()
  // Several turns can be shown together; the picker marks the first of them, and choosing narrows
  // the view to a single one.
  const [shown] = comparison.shown
  if (!shown || turns.length < 2) return null
  return (
    <ChoicePicker
      label={t('rightSidebar.review.turnLabel')}
      choices={turns.map(({ id, completedAt, fileCount }) => ({
        id,
        name: timeLabel(completedAt),
        detail: t('rightSidebar.review.fileCount', { count: fileCount }),
      }))}
      chosenId={shown.id}
      onChoose={(id) => onShow({ kind: 'turns', changeSetIds: [id] })}
    />
  )
}

/** The time alone for what happened today. */
function timeLabel(time: number): string {
  // Compares calendar days in local time, not hours: at 0:10, something from 23:50 the evening
  // before already carries its date.
  const isToday = new Date(time).toDateString() === new Date().toDateString()
  return new Intl.DateTimeFormat(currentLocale(), {
    ...(!isToday && { month: 'short', day: 'numeric' }),
    hour: 'numeric',
    minute: '2-digit',
  }).format(time)
}

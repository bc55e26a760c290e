/*
 * Offers one button that puts away the worktrees of a group that are in place. After a single
 * question it sends the orders one by one through orderWorktree, reports each refusal under its
 * branch name, and then has the page load the overview again.
 */
import type { WorktreeInOverview } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { notices } from '../../ui/notices'
import { activeSessionsOf, describeRefusal, orderWorktree } from './orderWorktree'

interface PutAllAwayProps {
  readonly worktrees: readonly WorktreeInOverview[]
  readonly onChanged: () => Promise<void>
}

/** For a project with several worktrees: all that are in their places go at once. */
export function PutAllAway({ worktrees, onChanged }: PutAllAwayProps) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const inPlace = worktrees.filter(({ state }) => state === 'in-place')
  // Counts those in place, not all of the group: of three worktrees with one in place, no button
  // appears, as the row has its own.
  if (inPlace.length < 2) return null
  const putAway = async () => {
    const active = inPlace.flatMap(activeSessionsOf)
    const titles = active.map(({ title }) => title || t('sessionList.untitled')).join(', ')
    const isSure = await confirm({
      title: t('worktreeSettings.putAllAwayTitle', { count: inPlace.length }),
      ...(titles && { description: t('worktreeSettings.putAwayText', { titles }) }),
      confirmText: t('worktreeSettings.putAway'),
    })
    if (!isSure) return
    setBusy(true)
    for (const worktree of inPlace) {
      // Caught for each worktree, so that one refusal does not keep the rest from being put away.
      await orderWorktree(worktree, { id: worktree.id, action: 'put-away' }).catch((failure: unknown) => {
        notices.error(`${worktree.branch}: ${describeRefusal(failure, t)}`)
      })
    }
    await onChanged()
    setBusy(false)
  }
  return (
    <Button size="small" busy={isBusy} onClick={() => void putAway()}>
      {t('worktreeSettings.putAllAway')}
    </Button>
  )
}

/*
 * Draws one worktree with its sessions, state and size, and the buttons that its state allows. A
 * click leads to an order, after a question where something is at stake; act sends it through
 * orderWorktree, tells the result and has the page load the overview again. The row keeps no copy
 * of the state: what it shows afterwards comes from that new overview. The busy flag spans both
 * the order and the reload.
 */
import type { WorktreeInOverview, WorktreeOrder } from '@marnu/maker-shared/channels'
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { hostBridge } from '../../host'
import { sizeLabel } from '../../sizeLabels'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { notices } from '../../ui/notices'
import { SettingRow } from '../../ui/SettingRow'
import { LossList } from './LossList'
import { activeSessionsOf, describeReason, describeRefusal, orderWorktree } from './orderWorktree'

/** Below it everything would be nothing. */
const SMALLEST_SHOWN = 2 ** 20 / 10

interface WorktreeRowProps {
  readonly worktree: WorktreeInOverview
  /**
   * In bytes. Undefined as long as no measurement has succeeded; the hint then leaves the size
   * out.
   */
  readonly size: number | undefined
  readonly onChanged: () => Promise<void>
}

export function WorktreeRow({ worktree, size, onChanged }: WorktreeRowProps) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  const { id, name, branch, state, sessions } = worktree
  const active = activeSessionsOf(worktree)
  const titles = active.map(({ title }) => title || t('sessionList.untitled')).join(', ')

  // Ends the same way after success and refusal: the overview is loaded again, since a refusal may
  // mean that the row is out of date. The busy flag falls after that, so the old buttons cannot be
  // used in between. Without a text in done, success stays silent.
  const act = async (order: WorktreeOrder, done?: string) => {
    setBusy(true)
    try {
      await orderWorktree(worktree, order)
      if (done) notices.success(done)
    } catch (failure) {
      notices.error(describeRefusal(failure, t))
    }
    await onChanged()
    setBusy(false)
  }
  // Asks just when sessions that are not archived would have to leave; otherwise the order goes
  // out at once.
  const putAway = async () => {
    const isSure =
      !active.length ||
      (await confirm({
        title: t('worktreeSettings.putAwayTitle', { name }),
        description: t('worktreeSettings.putAwayText', { titles }),
        confirmText: t('worktreeSettings.putAway'),
      }))
    if (isSure) await act({ id, action: 'put-away' })
  }
  // Works in two steps: first it fetches what would be lost, then it asks with that list in view.
  // If the loss cannot be found out, the failure is told and nothing is deleted.
  const remove = async () => {
    setBusy(true)
    const loss = await hostBridge.worktreeRecycle.loss(id).catch((failure: unknown) => {
      notices.error(describeRefusal(failure, t))
    })
    // Busy ends before the question, because act sets it again for the deletion itself.
    setBusy(false)
    if (!loss) return
    const isSure = await confirm({
      title: t('worktreeSettings.deleteTitle', { name }),
      description: <LossList loss={loss} branch={branch} titles={titles} />,
      confirmText: t('worktreeSettings.deleteConfirm'),
      destructive: true,
    })
    // The version of the loss that the user has just agreed to goes along with the order. A
    // refusal with STALE_DIFF is told as a change in the meantime, and a new click fetches a new
    // loss.
    if (isSure) await act({ id, action: 'delete', version: loss.version }, t('worktreeSettings.deleted', { name }))
  }

  const reason = state !== 'saved' && state !== 'in-place' ? describeReason(worktree.reason, t) : ''
  // A worktree in place whose sessions are all archived, or that has none, is called idle. This
  // changes the text alone; the buttons go by state.
  const stateKey = state === 'in-place' && !active.length ? 'idle' : state
  // Empty parts drop out of the hint. A measured size of 0 is raised to 104857.6 bytes, a tenth of
  // a mebibyte, while an unknown size gives no part.
  const facts = [
    sessions.length ? sessions.map((session) => titleOf(session, t)).join(', ') : t('worktreeSettings.noSession'),
    [t(`worktreeSettings.state.${stateKey}`), reason].filter(Boolean).join(': '),
    size === undefined ? '' : sizeLabel(Math.max(size, SMALLEST_SHOWN)),
  ]
  return (
    <SettingRow label={branch} hint={facts.filter(Boolean).join(' · ')}>
      {(label) => (
        <>
          {state === 'in-place' && (
            <Button busy={isBusy} aria-describedby={label} onClick={() => void putAway()}>
              {t('worktreeSettings.putAway')}
            </Button>
          )}
          {state === 'saved' && (
            <Button
              busy={isBusy}
              aria-describedby={label}
              onClick={() => void act({ id, action: 'restore' }, t('worktreeSettings.broughtBack', { name }))}
            >
              {t('worktreeSettings.bringBack')}
            </Button>
          )}
          {state !== 'in-place' && state !== 'saved' && (
            <Button busy={isBusy} aria-describedby={label} onClick={() => void act({ id, action: 'retry' })}>
              {t(state === 'waiting' ? 'worktreeSettings.putAway' : 'worktreeSettings.tryAgain')}
            </Button>
          )}
          <IconButton
            label={t('worktreeSettings.delete')}
            aria-describedby={label}
            icon={<Trash2 size={15} />}
            onClick={() => !isBusy && void remove()}
          />
        </>
      )}
    </SettingRow>
  )
}

function titleOf({ title, isArchived }: WorktreeInOverview['sessions'][number], t: Translate): string {
  const name = title || t('sessionList.untitled')
  return isArchived ? t('worktreeSettings.archivedSession', { title: name }) : name
}

/*
 * Shows one worker of a team: a button that opens its session, some facts about it, its state and
 * a menu. The state joins the worker's record with the live phase of its session. The menu sends
 * its requests over the bridge of the lead and changes nothing in the row itself, which shows
 * whatever record it is given.
 */
import type { OrcaWorkerRecord } from '@marnu/maker-shared/teams'
import { Ellipsis } from 'lucide-react'
import { useNavigate } from 'react-router'
import { AGENT_NAMES } from '../../common/agentNames'
import { modelNameIn } from '../../common/modelName'
import { formatCost } from '../../common/money'
import { sessionPath } from '../../common/places'
import { tellFailure } from '../../common/tellFailure'
import { bridgeOf, sessionPlaces } from '../../host'
import { useProviderCatalog } from '../../stores/providerCatalog'
import { useSessionSpending } from '../../stores/sessionSpending'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { useText } from '../../texts'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import styles from './team.module.css'

export function WorkerRow({ worker }: { readonly worker: OrcaWorkerRecord }) {
  const t = useText()
  const navigate = useNavigate()
  const { id, leadSessionId, sessionId, label, role, status, focused, idleSince, worktreeBranch, session } = worker
  const { computer } = worker
  // Can be undefined; then none of the checks on the phase hold and the record's own status
  // decides.
  const phase = useStore(sessionActivity, (phases) => phases[sessionId])
  const catalog = useProviderCatalog()
  const { charged, covered } = useSessionSpending(sessionId)
  const open = () => {
    // Comes before the navigation, so the computer is already told when the page of the session
    // opens.
    if (computer) sessionPlaces.begin(computer.deviceId, sessionId)
    void navigate(sessionPath(sessionId))
  }
  const archive = async () => {
    const isConfirmed = await confirm({
      title: t('teams.archiveQuestion', { name: label }),
      description: t('teams.archiveText'),
      confirmText: t('teams.archive'),
    })
    // The worker is addressed by its lead and its own id here, not by its session id.
    if (isConfirmed) await tellFailure(() => bridgeOf(leadSessionId).teams.archiveWorker(leadSessionId, id))
  }
  const isWaiting = phase === 'needs-interaction'
  // The app ended in the middle of its work: it is idle, and not done.
  const isCutOff = phase === 'error' && status === 'idle'
  // Only an explicit false counts, so a worker without a computer entry is not away.
  const isAway = computer?.isReachable === false
  // The first match wins: a worker that waits for an answer on an unreachable computer is shown as
  // away. Without such a case, a set idleSince puts 'asleep' in place of the status.
  const state = isAway
    ? t('teams.status.away')
    : isWaiting || isCutOff
      ? t(`sessionList.phases.${phase}`)
      : t(`teams.status.${idleSince ? 'asleep' : status}`)
  // Goes by the phase alone, so an 'error' phase brings the mark even where the status is not idle
  // and the text shows the status instead.
  const isUnseen = phase === 'completed' || phase === 'error'
  const cost = formatCost({ charged, covered })
  // Missing parts are filtered out before the join, so no separator stands without a neighbour.
  const about = [
    computer?.name,
    role,
    worktreeBranch,
    AGENT_NAMES[session.agentKind],
    modelNameIn(catalog, session),
    cost,
  ]
    .filter(Boolean)
    .join(' · ')
  return (
    <li className={styles.worker} aria-current={focused || undefined}>
      <button type="button" className={styles.open} title={t(focused ? 'teams.inFocus' : 'teams.open')} onClick={open}>
        <span className={styles.label}>{label}</span>
        <span className={styles.about}>{about}</span>
      </button>
      <span role="status" className={styles.state} data-status={isWaiting ? 'waiting' : isCutOff ? 'error' : status}>
        {status === 'running' && !isWaiting && !isAway && <Spinner size={12} />}
        {isUnseen && <span className={styles.unseen} />}
        {state}
      </span>
      <Menu
        align="end"
        entries={[
          { label: t('teams.open'), onSelect: open },
          {
            label: t('teams.sleep'),
            disabled: idleSince !== null,
            // Disabled above once idleSince is set, so a worker that sleeps is not sent to sleep
            // again.
            onSelect: () => void tellFailure(() => bridgeOf(leadSessionId).teams.idleWorker(leadSessionId, id)),
          },
          { kind: 'separator' },
          { label: t('teams.archive'), onSelect: () => void archive() },
        ]}
      >
        <IconButton label={t('teams.more', { name: label })} icon={<Ellipsis size={15} />} />
      </Menu>
    </li>
  )
}

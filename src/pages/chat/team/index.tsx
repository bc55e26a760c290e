/*
 * Shows the team that a session leads and lets the user start it, add workers or end it. The
 * answer of useTeam is sorted by early returns in a fixed order: failed, still loading, working
 * for another session, leading no team. Only what passes all four gets the bar and the list of
 * workers. A first task not yet confirmed lies in the firstTasks store under the lead's id, so the
 * hint about it does not depend on the dialog. It is removed here once its worker is seen to have
 * left "idle", or when the user dismisses it.
 */
import type { OrcaWorkerRecord } from '@marnu/maker-shared/teams'
import { Users, X } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import { sessionPath } from '../../common/places'
import { tellFailure } from '../../common/tellFailure'
import { bridgeOf, sessionPlaces } from '../../host'
import { ComputerInView } from '../../stores/devices/ComputerInView'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { EmptyState } from '../../ui/EmptyState'
import { IconButton } from '../../ui/IconButton'
import { Spinner } from '../../ui/Spinner'
import { useStore } from '../../ui/useStore'
import styles from './team.module.css'
import { firstTasks, keepFirstTask } from './unsentTasks'
import { useTeam } from './useTeam'
import { WorkerDialog } from './WorkerDialog'
import type { Place } from './WorkerPlace'
import { WorkerRow } from './WorkerRow'

/** The sessions that work for this one. */
export default function TeamPanel({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const navigate = useNavigate()
  const { team, failure, read } = useTeam(sessionId)
  const addButton = useRef<HTMLButtonElement>(null)
  const [isAdding, setAdding] = useState(false)
  const [place, setPlace] = useState<Place>()
  const [isStarting, setStarting] = useState(false)
  const unsent = useStore(firstTasks(), (tasks) => tasks[sessionId])
  // It arrived, but the window went before it heard so.
  const hasArrived = unsent?.state === 'uncertain' && isTold(team?.workers, unsent.workerSessionId)
  // Until the team is read, isTold gets no workers and answers false, so nothing is removed too
  // early. While the dialog is open the entry stays as well; closing it changes isAdding and runs
  // this again.
  useEffect(() => {
    if (hasArrived && !isAdding) keepFirstTask(sessionId, undefined)
  }, [hasArrived, isAdding, sessionId])

  // Hooks belong above this line, since the returns from here on would otherwise change their
  // number between renders. The failure is tested before the team, because without a team the
  // spinner below would hide it.
  if (failure) {
    const again = (
      <Button size="small" onClick={() => void read()}>
        {t('teams.again')}
      </Button>
    )
    return <EmptyState compact title={t('teams.notRead')} text={failure} actions={again} />
  }
  if (!team) {
    return (
      <div className={styles.loading}>
        <Spinner />
      </div>
    )
  }
  const { led, joined, workers } = team
  // If this is set, the dialog gets no onPlace, so place stays undefined and the dialog keeps to
  // the lead's own computer.
  const computer = sessionPlaces.deviceOf(sessionId)
  if (joined) {
    const open = (
      <Button size="small" onClick={() => void navigate(sessionPath(joined.leadSessionId))}>
        {t('teams.openLead')}
      </Button>
    )
    return <EmptyState compact icon={<Users size={20} />} title={t('teams.isWorker')} actions={open} />
  }
  const start = async () => {
    setStarting(true)
    await tellFailure(() => bridgeOf(sessionId).teams.start(sessionId))
    // Reached only if tellFailure resolves, after a failed start too; if it rejected, the button
    // would stay busy.
    setStarting(false)
  }
  if (!led) {
    const begin = (
      <Button variant="primary" size="small" busy={isStarting} onClick={() => void start()}>
        {t('teams.start')}
      </Button>
    )
    return (
      <EmptyState compact icon={<Users size={20} />} title={t('teams.none')} text={t('teams.intro')} actions={begin} />
    )
  }
  const end = async () => {
    const isConfirmed =
      workers.length === 0 ||
      (await confirm({
        title: t('teams.endQuestion'),
        description: t('teams.endText'),
        confirmText: t('teams.end'),
        destructive: true,
      }))
    if (isConfirmed) await tellFailure(() => bridgeOf(sessionId).teams.end(sessionId))
  }
  const dismissUnsent = () => {
    // The hint and its dismiss button vanish with the entry, and the focus would be lost with
    // them. The add button stays in the bar, so it takes the focus.
    keepFirstTask(sessionId, undefined)
    addButton.current?.focus()
  }
  return (
    <div className={styles.panel}>
      <div className={styles.bar}>
        <Button ref={addButton} size="small" onClick={() => setAdding(true)}>
          {t('teams.add')}
        </Button>
        <Button size="small" variant="quiet" onClick={() => void end()}>
          {t('teams.end')}
        </Button>
      </div>
      {unsent && !isAdding && (
        <p className={styles.unsent}>
          <span>{t('teams.unsent')}</span>
          <Button size="small" variant="quiet" onClick={() => setAdding(true)}>
            {t('teams.goOn')}
          </Button>
          <IconButton label={t('ui.dismiss')} icon={<X size={14} />} onClick={dismissUnsent} />
        </p>
      )}
      {workers.length ? (
        <ul className={styles.workers} aria-label={t('teams.title')}>
          {workers.map((worker) => (
            <WorkerRow key={worker.id} worker={worker} />
          ))}
        </ul>
      ) : (
        <EmptyState compact title={t('teams.empty')} text={t('teams.emptyText')} />
      )}
      {isAdding && (
        <ComputerInView value={place?.deviceId ?? computer}>
          <WorkerDialog
            leadSessionId={sessionId}
            place={place}
            onPlace={computer ? undefined : setPlace}
            onClosed={() => {
              setAdding(false)
              // Forgets the chosen computer too, or the next dialog would open with the one picked
              // last.
              setPlace(undefined)
            }}
          />
        </ComputerInView>
      )}
    </div>
  )
}

/** One that has begun to work, or has worked, has its task. */
const isTold = (workers: readonly OrcaWorkerRecord[] | undefined, sessionId: string) =>
  workers?.some((worker) => worker.sessionId === sessionId && worker.status !== 'idle') ?? false

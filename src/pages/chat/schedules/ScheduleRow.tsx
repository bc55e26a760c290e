/*
 * One schedule in the list: its state, its actions and, when opened, its runs. The runs are asked
 * for even while the row is closed, because the newest of them decides whether the row shows a
 * spinner or a failure. Actions go to the host on two ways: attempt simply passes the failure on
 * to be told, while begin first has the user look at what a project brought along. A change that
 * the host reports for this schedule makes useRuns ask again, and so the row follows.
 */
import { baseName } from '@marnu/maker-shared/paths'
import type { ScheduleRecord, ScheduleRunRecord } from '@marnu/maker-shared/schedules'
import { ChevronRight, Ellipsis, Play } from 'lucide-react'
import { useCallback, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { useHostAnswer } from '../../common/useHostAnswer'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { describeFailure, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { classNames } from '../../ui/classNames'
import { confirm } from '../../ui/confirm'
import { IconButton } from '../../ui/IconButton'
import { Menu } from '../../ui/Menu'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import { inOneLine } from '../interactions/permissionWords'
import { RunList } from './RunList'
import { ScheduleWork } from './ScheduleWork'
import styles from './schedules.module.css'
import { scheduleLabel, scheduleTargetText, stateText } from './scheduleWords'

/**
 * Asked for at first; the button for more goes straight from here to MOST_RUNS.
 */
const FIRST_RUNS = 20
/** The host keeps no more. */
const MOST_RUNS = 500

interface ScheduleRowProps {
  readonly schedule: ScheduleRecord
  /**
   * This and onDuplicate only report the wish: the dialog belongs to the parent.
   */
  readonly onEdit: () => void
  readonly onDuplicate: () => void
  /**
   * Called after the deletion has been attempted, so that the parent can put the focus somewhere
   * else than in this row.
   */
  readonly onDeleted: () => void
}

/**
 * Holds only what concerns the look of the row, open or closed and how many runs; the schedule
 * itself comes from the parent.
 */
export function ScheduleRow({ schedule, onEdit, onDuplicate, onDeleted }: ScheduleRowProps) {
  const t = useText()
  const { id, name, status } = schedule
  const [isOpen, setOpen] = useState(false)
  // Both the limit sent to the host and the test for more: a list of exactly 20 may have been cut
  // off and gets the button, one of 19 is complete. At 500 the button goes.
  const [shownRuns, setShownRuns] = useState(FIRST_RUNS)
  const runs = useRuns(id, shownRuns)
  // Relies on the latest run being the first of the list. Without runs, or before they arrive,
  // neither this nor hasFailed is true.
  const isRunning = runs?.[0]?.status === 'running'
  const hasFailed = runs?.[0]?.status === 'failed'

  // The work has already begun when it gets here, since callers pass the promise and not a
  // function.
  const attempt = (work: Promise<unknown>) => tellFailure(() => work)
  const remove = async () => {
    const isConfirmed = await confirm({
      title: t('schedules.deleteQuestion', { name }),
      description: t('schedules.deleteText'),
      confirmText: t('schedules.delete'),
      destructive: true,
    })
    // Without a yes nothing is deleted, and the focus is left alone.
    if (!isConfirmed) return
    await attempt(hostBridge.schedules.delete(id))
    onDeleted()
  }
  /** What a project brings along was written by others: it begins only as the user sees it here. */
  const begin = async (start: (id: string, seenAt: number) => Promise<unknown>, confirmText: string) => {
    // Nobody is asked about a schedule that has no projectConfigId, nor about one that is already
    // active. For the rest the dialog shows the work itself and must be read. isActive is declared
    // further down, which works because begin is called only from clicks, after the render has
    // finished; a call during the render would throw.
    const isAccepted =
      !schedule.projectConfigId ||
      isActive ||
      (await confirm({
        title: t('schedules.project.question', { name: inOneLine(name) }),
        description: <ScheduleWork schedule={schedule} />,
        confirmText,
        mustBeRead: true,
      }))
    if (!isAccepted) return
    try {
      // Sends along the time of the version drawn in this render. If the schedule changes while
      // the question is open, this still names the one that the user has read, and the host can
      // refuse the newer one.
      await start(id, schedule.updatedAt)
    } catch (error) {
      // This code is worded as "has changed since", so the user knows to look again; other
      // failures get their general description.
      const hasChanged = extractIpcError(error)?.code === 'PRECONDITION_FAILED'
      notices.error(hasChanged ? t('schedules.project.changed', { name }) : describeFailure(error))
    }
  }
  // Only a schedule of a project has a folder to show; for others the part after the label is left
  // out.
  const folder = schedule.workspaceKind === 'project' ? schedule.workingDir : null
  const isActive = status === 'active'
  // Offered for the agent schedules of a project that do not themselves come from a project's
  // configuration.
  const canShare =
    !schedule.projectConfigId && schedule.workspaceKind === 'project' && schedule.executionMode === 'agent'
  return (
    <section className={styles.schedule} aria-label={name}>
      <div className={styles.row}>
        <button
          type="button"
          className={styles.toggle}
          aria-expanded={isOpen}
          aria-label={t('schedules.showRuns', { name })}
          onClick={() => setOpen(!isOpen)}
        >
          <ChevronRight size={15} className={classNames(styles.arrow, isOpen && styles.open)} />
        </button>
        <div className={styles.words}>
          <div className={styles.name}>{name}</div>
          <p className={styles.note} role="status">
            {scheduleLabel(t, schedule)} · {stateText(t, schedule, isRunning)}
            {hasFailed && <span className={styles.failed}> · {t('schedules.lastFailed')}</span>}
            {folder && (
              <span title={folder}>
                {' · '}
                {schedule.projectConfigId ? t('schedules.project.from', { name: baseName(folder) }) : baseName(folder)}
              </span>
            )}
          </p>
        </div>
        {isRunning ? (
          <Spinner label={t('schedules.running')} />
        ) : (
          <IconButton
            label={t('schedules.runNow')}
            icon={<Play size={15} />}
            onClick={() => void begin(hostBridge.schedules.runNow, t('schedules.runNow'))}
          />
        )}
        <Menu
          align="end"
          entries={[
            { label: t('schedules.edit'), onSelect: onEdit },
            { label: t('schedules.duplicate'), onSelect: onDuplicate },
            {
              label: t(isActive ? 'schedules.pause' : 'schedules.resume'),
              // Pausing needs no question and goes directly to the host. Resuming sets work in
              // motion, so it takes the same way through begin as running now.
              onSelect: () =>
                void (isActive
                  ? attempt(hostBridge.schedules.pause(id))
                  : begin(hostBridge.schedules.resume, t('schedules.resume'))),
            },
            ...(canShare
              ? [{ label: t('schedules.project.share'), onSelect: () => void attempt(hostBridge.schedules.share(id)) }]
              : []),
            { kind: 'separator' },
            { label: t('schedules.delete'), danger: true, onSelect: () => void remove() },
          ]}
        >
          <IconButton label={t('schedules.menu', { name })} icon={<Ellipsis size={16} />} />
        </Menu>
      </div>
      {isOpen && (
        <>
          <p className={styles.place}>{scheduleTargetText(t, schedule)}</p>
          <RunList runs={runs} />
          {runs?.length === shownRuns && shownRuns < MOST_RUNS && (
            <Button variant="quiet" size="small" className={styles.moreRuns} onClick={() => setShownRuns(MOST_RUNS)}>
              {t('chat.showMore')}
            </Button>
          )}
        </>
      )}
    </section>
  )
}

/**
 * Gives undefined until the host has answered.
 */
function useRuns(id: string, limit: number): readonly ScheduleRunRecord[] | undefined {
  // A new limit makes a new function, and that is how the step from 20 to 500 runs leads to a new
  // question.
  const ask = useCallback(() => hostBridge.schedules.listRuns(id, limit), [id, limit])
  // The host reports changes of all schedules on one channel; without the comparison every row
  // would ask again for each of them.
  const onChanged = useCallback(
    (listener: () => void) => hostBridge.schedules.onChanged(({ scheduleId }) => scheduleId === id && listener()),
    [id],
  )
  return useHostAnswer(ask, onChanged).answer
}

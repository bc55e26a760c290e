/*
 * Lists the runs of one schedule, with those of a shared session gathered under one heading.
 * RunList lets groupRunsBySession sort the runs into single ones and groups, and both are drawn by
 * Run. Which groups are closed stands in the store collapsedGroups, so it is kept apart from the
 * components, while each run holds for itself whether its text is open. A group asks the host for
 * the title of its session and follows later changes to it.
 */
import type { ScheduleRunRecord } from '@marnu/maker-shared/schedules'
import { ChevronRight } from 'lucide-react'
import { useCallback, useState } from 'react'
import { useNavigate } from 'react-router'
import { formatCost, formatTokens, type SpendingTotal, totalOf } from '../../common/money'
import { sessionPath } from '../../common/places'
import { useHostAnswer } from '../../common/useHostAnswer'
import { useNow } from '../../common/useNow'
import { bridgeOf } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { classNames } from '../../ui/classNames'
import { useStore } from '../../ui/useStore'
import { collapsedGroups, toggleGroup } from './collapsedGroups'
import { groupRunsBySession } from './groupRuns'
import styles from './schedules.module.css'
import { runDayText, runReasonText, runStartedText } from './scheduleWords'

/** What has run, the latest first. */
export function RunList({ runs }: { readonly runs: readonly ScheduleRunRecord[] | undefined }) {
  // Runs that have not arrived yet (undefined) and an empty list read the same: both give the
  // short note instead of a list.
  const t = useText()
  if (!runs?.length) return <p className={styles.noRuns}>{t('schedules.noRuns')}</p>
  return (
    <ul className={styles.runs} aria-label={t('schedules.runs')}>
      {groupRunsBySession(runs).map((item) =>
        item.kind === 'run' ? (
          <Run key={item.key} run={item.run}>
            {item.run.sessionId && <OpenSession sessionId={item.run.sessionId} />}
          </Run>
        ) : (
          <SessionRuns key={item.key} groupKey={item.key} sessionId={item.sessionId} runs={item.runs} />
        ),
      )}
    </ul>
  )
}

interface SessionRunsProps {
  /**
   * What toggleGroup stores: for the session s1 it is "session:s1", as groupRunsBySession builds
   * it.
   */
  readonly groupKey: string
  readonly sessionId: string
  /**
   * At least two, since a session with a single run comes as a plain run.
   */
  readonly runs: readonly ScheduleRunRecord[]
}

/**
 * The runs inside get no children: the button that opens the session stands once in the head of
 * the group, not in each run.
 */
function SessionRuns({ groupKey, sessionId, runs }: SessionRunsProps) {
  const t = useText()
  // The store names the closed groups, so one that it does not know yet is open.
  const isOpen = !useStore(collapsedGroups, (closed) => closed.includes(groupKey))
  // With || an empty title also falls back to the text for untitled sessions, as does a title that
  // is not there yet.
  const title = useSessionTitle(sessionId) || t('sessionList.untitled')
  return (
    <li className={styles.group}>
      <div className={styles.groupHead}>
        <button
          type="button"
          className={styles.groupToggle}
          aria-expanded={isOpen}
          onClick={() => toggleGroup(groupKey)}
        >
          <ChevronRight size={13} className={classNames(styles.arrow, isOpen && styles.open)} />
          <span className={styles.groupTitle}>{title}</span>
          <span className={styles.groupCount}>{t('schedules.runCount', { count: runs.length })}</span>
        </button>
        <OpenSession sessionId={sessionId} />
      </div>
      {isOpen && (
        <ul>
          {runs.map((run) => (
            <Run key={run.id} run={run} />
          ))}
        </ul>
      )}
    </li>
  )
}

/**
 * The row shows the first 300 characters of one text; opened, it shows the reason and the result
 * in full, with an empty line between them. A run with the status "skipped" that has a reason is
 * worded as "missed", and one without a reason stays "skipped".
 */
function Run({ run, children }: { readonly run: ScheduleRunRecord; readonly children?: React.ReactNode }) {
  const t = useText()
  const { firedAt, status, resultText, spending } = run
  const reason = run.errorMsg && runReasonText(t, run.errorMsg)
  const [isOpen, setOpen] = useState(false)
  // The reason goes before the result. With neither, an empty span takes the place of the button,
  // as there is nothing to open.
  const said = reason || resultText
  return (
    <li className={styles.run} data-status={status}>
      <span className={styles.runTime}>
        {status === 'running' ? <RunningSince start={firedAt} /> : runDayText(firedAt, Date.now())}
      </span>
      <span className={styles.runState}>
        {t(`schedules.status.${status === 'skipped' && reason ? 'missed' : status}`)}
      </span>
      {said ? (
        <button type="button" className={styles.runText} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {said.slice(0, 300)}
        </button>
      ) : (
        <span className={styles.runText} />
      )}
      <span className={styles.runCost}>{costText(t, totalOf(spending))}</span>
      {children}
      {isOpen && (
        <p className={styles.runResult} data-selectable>
          {[reason, resultText].filter(Boolean).join('\n\n')}
        </p>
      )}
    </li>
  )
}

function OpenSession({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const navigate = useNavigate()
  return (
    <Button variant="quiet" onClick={() => void navigate(sessionPath(sessionId))}>
      {t('schedules.openSession')}
    </Button>
  )
}

/**
 * Both callbacks are memoized, so they stay the same functions until the session or its bridge
 * changes. The listener is called only for a patch of this very session that carries a title that
 * is not empty; other patches do not reach it.
 */
function useSessionTitle(sessionId: string): string | undefined {
  const { sessions, sessionsPush } = bridgeOf(sessionId).localDb
  const ask = useCallback(() => sessions.get(sessionId), [sessions, sessionId])
  const onChanged = useCallback(
    (listener: () => void) =>
      sessionsPush.onPatched((changed) => changed.sessionId === sessionId && changed.patch.title && listener()),
    [sessionsPush, sessionId],
  )
  // A title of null becomes undefined, so callers have one value for "none".
  return useHostAnswer(ask, onChanged).answer?.title ?? undefined
}

/** Without a price at least how much it was. */
const costText = (t: Translate, total: SpendingTotal) =>
  formatCost(total) || (total.tokens ? t('spending.tokens', { tokens: formatTokens(total.tokens) }) : '')

/**
 * A component of its own, so that useNow is called only for runs still going on, and its updates
 * draw this text again and not the whole row.
 */
function RunningSince({ start }: { readonly start: number }) {
  return runStartedText(useText(), start, useNow(1000))
}

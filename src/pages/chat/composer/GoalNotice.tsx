/*
 * Shows the goal of a session with its status and the buttons that fit it, and opens the dialog
 * for changing it. The goal comes from useGoal, which combines change events with reads through
 * the session's bridge. Pausing, resuming and clearing don't touch the local state: the line
 * changes when the bridge reports the new goal. Without a goal nothing is rendered, which also
 * takes away an open dialog.
 */
import { type GoalState, OWN_WORD } from '@marnu/maker-shared/goals'
import { useEffect, useState } from 'react'
import { onReturnOf } from '../../common/computers'
import { showFailure } from '../../common/tellFailure'
import { bridgeOf } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { GoalDialog } from './GoalDialog'
import styles from './WaitingInputs.module.css'

interface GoalNoticeProps {
  readonly sessionId: string
  /** The pressed buttons vanish: who has used one writes on. */
  readonly focusText: () => void
}

/** What the session works towards by itself, and how far it is. */
export function GoalNotice({ sessionId, focusText }: GoalNoticeProps) {
  const t = useText()
  const goal = useGoal(sessionId)
  const [isChanging, setChanging] = useState(false)
  if (!goal) return null
  const { status, objective, turnsUsed, maxTurns, lastReason } = goal
  const decide = (decision: Promise<unknown>) => {
    focusText()
    decision.catch(showFailure)
  }
  // Counts the turn under way, not those finished: 2 used of 10 gives turn 3, max 10. Without a
  // maximum, max is 0 and an active goal takes the "activeOpen" text instead.
  const place = { turn: turnsUsed + 1, max: maxTurns ?? 0 }
  const state = status === 'active' ? (maxTurns ? 'goals.active' : 'goals.activeOpen') : (`goals.${status}` as const)
  // OWN_WORD is a marker, not a text to show, so it is swapped for a translated explanation. Other
  // reasons appear in the tooltip as they came.
  const isOwnWord = lastReason === OWN_WORD
  const why = isOwnWord ? t('goals.ownWordWhy') : lastReason
  // Affects only the label of the last button. An exhausted goal can still be changed and resumed,
  // a complete one only closed.
  const isOver = status === 'complete' || status === 'exhausted'
  return (
    <section aria-label={t('goals.label')} className={styles.continuation}>
      <p className={styles.goal} title={why ? `${objective}\n\n${why}` : objective}>
        <span role="status">{isOwnWord ? `${t(state, place)} · ${t('goals.ownWord')}` : t(state, place)}</span>
        <span>{objective}</span>
      </p>
      {status !== 'complete' && (
        <Button size="small" variant="quiet" onClick={() => setChanging(true)}>
          {t('goals.change')}
        </Button>
      )}
      {status === 'active' ? (
        <Button size="small" variant="quiet" onClick={() => decide(bridgeOf(sessionId).goals.pause(sessionId))}>
          {t('goals.pause')}
        </Button>
      ) : (
        status !== 'complete' && (
          <Button size="small" variant="quiet" onClick={() => decide(bridgeOf(sessionId).goals.resume(sessionId))}>
            {t('goals.resume')}
          </Button>
        )
      )}
      <Button size="small" variant="quiet" onClick={() => decide(bridgeOf(sessionId).goals.clear(sessionId))}>
        {t(isOver ? 'goals.close' : 'goals.clear')}
      </Button>
      {isChanging && <GoalDialog goal={goal} onClosed={() => setChanging(false)} />}
    </section>
  )
}

function useGoal(sessionId: string): GoalState | null {
  const [goal, setGoal] = useState<GoalState | null>(null)
  useEffect(() => {
    // True once an event has brought a newer goal than the read under way, whose answer is then
    // ignored.
    let isTold = false
    // Subscribed before the first read, so that a change made while the read is running isn't
    // missed.
    const stop = bridgeOf(sessionId).goals.onChanged((changed) => {
      if (changed.sessionId !== sessionId) return
      isTold = true
      setGoal(changed.goal)
    })
    // Without an answer the conversation is shown as one without a goal.
    const read = () => {
      // Each read starts anew, otherwise one earlier event would block the answers of all later
      // reads.
      isTold = false
      bridgeOf(sessionId)
        .goals.get(sessionId)
        .then(
          (known) => !isTold && setGoal(known),
          () => {},
        )
    }
    read()
    const stopReading = onReturnOf(sessionId, read)
    return () => {
      // Keeps an answer that arrives after the cleanup from setting the goal of a session that is
      // no longer shown.
      isTold = true
      stop()
      stopReading()
    }
  }, [sessionId])
  return goal
}

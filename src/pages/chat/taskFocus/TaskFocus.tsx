/*
 * Shows the work of one subagent where the conversation would stand: a bar with its title, state
 * and actions, then its failure, its timeline and a way to resume it. The last call id of the path
 * leads to everything: the recorded run, the task that still works and the record whose messages
 * the timeline shows. A task that still works goes before the recorded run, so usage and failure
 * appear only when no task is found for the call. The run is read over the bridge, and read again
 * whenever a change is told for the session.
 */
import type { SubagentRunDetail } from '@marnu/maker-shared/channels'
import { ArrowLeft, Square, Users } from 'lucide-react'
import { useEffect, useState } from 'react'
import { bridgeOf } from '../../host'
import { sessionStore, useSession } from '../../stores/sessions'
import { subagentRecordId } from '../../stores/sessions/subagents'
import { taskFocus } from '../../stores/sessions/taskFocus'
import { useText } from '../../texts'
import { IconButton } from '../../ui/IconButton'
import { Spinner } from '../../ui/Spinner'
import { SessionTimeline } from '../timeline'
import { formatElapsed } from '../timeline/model/durations'
import { TurnUsage } from '../turnUsage'
import { ActivityLog } from './ActivityLog'
import { taskOfCall, useSteps } from './focusedTasks'
import { OtherRuns } from './OtherRuns'
import { ResumeTask } from './ResumeTask'
import { RunFailure } from './RunFailure'
import styles from './taskFocus.module.css'
import { useStopTask } from './useStopTask'

interface TaskFocusProps {
  readonly sessionId: string
  /** The calls that lead to the subagent, its own last. */
  readonly path: readonly string[]
}

/** The work of one subagent in the place of the conversation. */
export function TaskFocus({ sessionId, path }: TaskFocusProps) {
  const t = useText()
  const toolUseId = path.at(-1) ?? ''
  const recordId = subagentRecordId(sessionId, toolUseId)
  const run = useRun(sessionId, toolUseId)
  const task = useSession(sessionId, ({ tasks }) => taskOfCall(tasks, toolUseId))
  const steps = useSteps(task)
  // Depends on the record alone, so new data about the run or its task does not activate it again.
  useEffect(() => sessionStore.activate(recordId), [recordId])
  const leave = () => taskFocus.leave(sessionId)
  // An empty title falls through as a missing one does, so the heading and the label of the
  // section are not left blank.
  const title = run?.title || task?.title || t('subagents.untitled')
  // A task that is found counts as running, whatever the recorded run says. With neither there is
  // no status text at all.
  const status = task ? 'running' : run?.status
  return (
    <section
      className={styles.focus}
      aria-label={title}
      onKeyDown={(event) => {
        // Menus and dialogs that it has opened take the key themselves. A tooltip does, too, but nobody means that.
        const isElsewhere = event.target instanceof Element && event.target.closest('[role="menu"], [role="dialog"]')
        // React hands events from a portal to its React parents, so a key pressed in a menu drawn
        // elsewhere in the page can still arrive here.
        if (event.key === 'Escape' && !isElsewhere) leave()
      }}
    >
      <header className={styles.bar}>
        <IconButton
          key={toolUseId}
          // Whoever opened it goes on from here.
          autoFocus
          label={t(path.length > 1 ? 'subagents.backToSubagent' : 'subagents.back')}
          icon={<ArrowLeft size={16} />}
          onClick={leave}
        />
        <Users size={14} className={styles.icon} />
        <h2 className={styles.title} title={title}>
          {title}
        </h2>
        <span role="status" className={styles.status} data-status={status}>
          {task && <Spinner size={12} />}
          {status && t(`subagents.status.${status}`)}
        </span>
        {steps && <span className={styles.steps}>{steps}</span>}
        {run && !task && (
          <span className={styles.steps}>
            <RunUsage run={run} />
          </span>
        )}
        <span className={styles.actions}>
          {run && <ActivityLog activity={run.activity} />}
          {task && <StopTask sessionId={sessionId} taskId={task.taskId} />}
          <OtherRuns sessionId={sessionId} toolUseId={toolUseId} />
        </span>
      </header>
      {run && !task && <RunFailure run={run} />}
      <SessionTimeline sessionId={recordId} />
      {run?.capabilities.resume && status !== 'running' && (
        <ResumeTask key={run.id} sessionId={sessionId} runId={run.id} />
      )}
    </section>
  )
}

function RunUsage({ run: { startedAt, updatedAt, usage } }: { readonly run: SubagentRunDetail }) {
  const t = useText()
  const turnDurationMs = updatedAt - startedAt
  // The spread comes last, so a duration that the usage brings itself wins over the computed one.
  // A run from 4000 to 9500 lasted 5500 ms.
  return usage ? <TurnUsage usage={{ turnDurationMs, ...usage }} /> : formatElapsed(turnDurationMs, t)
}

/**
 * The hook sets isStopping at the press and takes it back only on failure, so after a request that
 * went well the button stays disabled until the task is gone.
 */
function StopTask({ sessionId, taskId }: { readonly sessionId: string; readonly taskId: string }) {
  const t = useText()
  const { isStopping, stop } = useStopTask(sessionId, taskId)
  return (
    <IconButton
      label={t('subagents.stop')}
      icon={<Square size={10} fill="currentColor" />}
      disabled={isStopping}
      onClick={stop}
    />
  )
}

/** What is recorded of the subagent, and stays when its work is over. */
function useRun(sessionId: string, toolUseId: string): SubagentRunDetail | null {
  const [run, setRun] = useState<SubagentRunDetail | null>(null)
  useEffect(() => {
    // The cleanup sets this to false, so an answer that comes late for an earlier subagent is
    // dropped.
    let isCurrent = true
    const read = () =>
      bridgeOf(sessionId)
        .maker.subagents.get(sessionId, toolUseId)
        .then(
          (found) => isCurrent && setRun(found),
          // Its messages tell the most of it.
          () => undefined,
        )
    void read()
    // Only the session of a change is compared, so a change to another run of the same session
    // leads to a read as well.
    const stop = bridgeOf(sessionId).maker.subagents.onRunsChanged((change) => {
      if (change.sessionId === sessionId) void read()
    })
    return () => {
      isCurrent = false
      stop()
    }
  }, [sessionId, toolUseId])
  // The state outlives a change of toolUseId until the next answer. Without this check the run of
  // the previous subagent would stand under the new call for a while.
  return run?.parentToolUseId === toolUseId ? run : null
}

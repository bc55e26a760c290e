/*
 * Draws one line for each task that useBackgroundTasks gives for a record, and adds a line to stop
 * them all once there are at least two. Pressing a line either moves the view to the subagent's
 * own record through taskFocus, or unfolds the task in place as a workflow tree or as raw output.
 * Stopping goes through useStopTask, whose isStopping flag disables the stop button and also arms
 * useFocusOnward. That hook hands the keyboard focus on when the line goes, so the list item must
 * carry its ref.
 */
import type { ObservedTask } from '@marnu/maker-shared/subagents'
import { ChevronRight, Square } from 'lucide-react'
import { useLayoutEffect, useRef } from 'react'
import { addressOf } from '../../../stores/sessions/subagents'
import { taskFocus } from '../../../stores/sessions/taskFocus'
import { useText } from '../../../texts'
import { IconButton } from '../../../ui/IconButton'
import { Spinner } from '../../../ui/Spinner'
import { TaskOutput } from '../../taskFocus/TaskOutput'
import { useBackgroundTasks } from '../../taskFocus/useBackgroundTasks'
import { useStopTask } from '../../taskFocus/useStopTask'
import { WorkflowTree } from '../../taskFocus/WorkflowTree'
import { useOpenState } from '../openState'
import { StopAllTasks } from './StopAllTasks'
import styles from './working.module.css'

/** What goes on beside the turns, each with a way to look at it and one to end it. */
export function BackgroundWork({ recordId }: { readonly recordId: string }) {
  const t = useText()
  const { sessionId } = addressOf(recordId)
  const tasks = useBackgroundTasks(recordId)
  return (
    <ul className={styles.tasks} aria-label={t('chat.background.label')}>
      {tasks.map((task) => (
        <Task key={task.taskId} recordId={recordId} task={task} />
      ))}
      {tasks.length > 1 && (
        <li>
          <StopAllTasks sessionId={sessionId} taskIds={tasks.map(({ taskId }) => taskId)} />
        </li>
      )}
    </ul>
  )
}

function Task({ recordId, task }: { readonly recordId: string; readonly task: ObservedTask }) {
  const t = useText()
  const { sessionId } = addressOf(recordId)
  const { taskId, parentToolUseId, subagentObservation, workflowProgress } = task
  // The task id in the key gives each task an open state of its own, and the prefix keeps it apart
  // from other keys such as 'plan'.
  const [isOpen, toggle] = useOpenState(`background-${taskId}`)
  const { isStopping, stop } = useStopTask(sessionId, taskId)
  const line = useFocusOnward(isStopping)
  // Only null and undefined fall through here: an empty title would stand as it is.
  const title = task.title ?? task.description ?? t('chat.background.untitled')
  // Both are needed, since the parent tool use id is what taskFocus opens. With only one of them
  // the line unfolds in place like any other task.
  const isSubagent = subagentObservation !== undefined && parentToolUseId !== undefined
  return (
    <li ref={line}>
      <div className={styles.working}>
        <button
          type="button"
          className={styles.look}
          aria-expanded={isSubagent ? undefined : isOpen}
          onClick={() => (isSubagent ? taskFocus.open(recordId, parentToolUseId) : toggle())}
        >
          <Spinner size={13} />
          <span title={title}>{t('chat.background.task', { title })}</span>
          <ChevronRight size={14} />
        </button>
        <IconButton
          label={t('chat.background.stop', { title })}
          tooltipSide="top"
          icon={<Square size={10} fill="currentColor" />}
          disabled={isStopping}
          onClick={stop}
        />
      </div>
      {isOpen && workflowProgress && <WorkflowTree entries={workflowProgress} status="running" />}
      {isOpen && !workflowProgress && !isSubagent && <TaskOutput sessionId={sessionId} taskId={taskId} title={title} />}
    </li>
  )
}

/** The button that ends a task goes with it. Who has used it stands at the next line, or else where they write. */
function useFocusOnward(isStopping: boolean) {
  const line = useRef<HTMLLIElement>(null)
  useLayoutEffect(() => {
    const element = line.current
    // Nothing is armed until a stop is under way, so a task that ends by itself leaves the focus
    // alone.
    if (!element || !isStopping) return
    // The work is in the cleanup, which React runs as the line unmounts or isStopping changes. A
    // layout effect is used because its cleanup runs while the item is still in the list, so
    // siblings and parent can be found.
    return () => {
      // Someone who has moved on to another element keeps their focus. A focus on the body counts
      // as lost, as when the focused button was disabled.
      if (element.isConnected && document.activeElement !== document.body && !element.matches(':focus-within')) return
      const next = element.nextElementSibling ?? element.previousElementSibling
      let room = element.parentElement
      // Climbs to the nearest ancestor that holds a text box, so that the one found belongs to the
      // same part of the page.
      while (room && !room.querySelector('[role="textbox"]')) room = room.parentElement
      const onward = next?.querySelector('button') ?? room?.querySelector<HTMLElement>('[role="textbox"]')
      onward?.focus()
    }
  }, [isStopping])
  return line
}

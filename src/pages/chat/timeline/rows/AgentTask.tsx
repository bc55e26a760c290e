/*
 * Draws the call that starts a subagent as one line of the timeline. The call is joined with its
 * working task, if there is one, to give a status and a step count. Normally the line is a button
 * that opens the task in taskFocus. A call with nothing to open becomes a fold-out with the
 * details of the call instead. Hooks stand above the choice between the two, so their order is the
 * same in both.
 */
import { ChevronRight, Users } from 'lucide-react'
import { useContext, useEffect, useRef } from 'react'
import { taskFocus } from '../../../stores/sessions/taskFocus'
import { useText } from '../../../texts'
import { useSteps } from '../../taskFocus/focusedTasks'
import { RecordContext } from '../../taskFocus/recordContext'
import { toolCallActivities } from '../model/activities'
import { describeActivity } from '../model/phrases'
import { faultOf, readToolCall, type ToolCall } from '../model/toolCalls'
import { useOpenState } from '../openState'
import { callStatus, useWorkingTask } from '../workingCalls'
import { ToolDetails } from './ToolDetails'
import { CALL_STATUS, Disclosure, Phrases } from './WorkLine'
import styles from './work.module.css'

interface AgentTaskProps {
  readonly call: ToolCall
  readonly running: boolean
}

/** A subagent in one line, and the way to its work. */
export function AgentTask({ call, running }: AgentTaskProps) {
  const t = useText()
  const recordId = useContext(RecordContext)
  const { toolUseId } = readToolCall(call.message)
  const task = useWorkingTask(call)
  const status = callStatus(call, task, running)
  const steps = useSteps(task)
  const line = useRef<HTMLButtonElement>(null)
  // When takeLeft says so for this call, the keyboard focus goes to its line. preventScroll keeps
  // the list where it is. In the fold-out form the ref is empty and nothing is focused.
  useEffect(() => {
    if (taskFocus.takeLeft(toolUseId)) line.current?.focus({ preventScroll: true })
  }, [toolUseId])
  const [activity] = toolCallActivities(call, running)
  const phrases = activity ? [describeActivity(activity, t)] : []
  // Missing parts drop out, so the separator stands only between a status and steps that both
  // exist.
  const trailing = [status && t(CALL_STATUS[status]), steps].filter(Boolean).join(' · ')
  // Either a working task or a status stored with the message is proof of a start, so a task that
  // began and then failed can still be opened.
  const hasBegun = task !== undefined || call.message.agentMeta?.agentTaskStatus !== undefined
  // Without an id there is nothing to open. faultOf only holds for calls that are no longer worked
  // on: a running call without a result would count as cut off, hence the check of running.
  if (!toolUseId || (!hasBegun && faultOf(call) && !running)) {
    return <UnbegunTask call={call} phrases={phrases} trailing={trailing} />
  }
  return (
    <button ref={line} type="button" className={styles.line} onClick={() => taskFocus.open(recordId, toolUseId)}>
      <Users size={14} className={styles.icon} />
      <span className={styles.text}>
        <Phrases phrases={phrases} />
      </span>
      {trailing && <span className={styles.trailing}>{trailing}</span>}
      <ChevronRight size={14} className={styles.chevron} />
    </button>
  )
}

interface UnbegunTaskProps extends Pick<AgentTaskProps, 'call'> {
  readonly phrases: Parameters<typeof Phrases>[0]['phrases']
  readonly trailing: string
}

/** It has done nothing: all there is to see is what it was to do, and why it doesn't. */
function UnbegunTask({ call, phrases, trailing }: UnbegunTaskProps) {
  // Keyed by the client id of the message, since this form also serves calls without a tool use
  // id. The prefix sets the key apart from others in the shared map.
  const [isOpen, toggle] = useOpenState(`task-${call.message.clientId}`)
  return (
    <div>
      <Disclosure
        isOpen={isOpen}
        onToggle={toggle}
        icon={<Users size={14} className={styles.icon} />}
        trailing={trailing}
      >
        <Phrases phrases={phrases} />
      </Disclosure>
      {isOpen && (
        <div className={styles.details}>
          <ToolDetails call={call} />
        </div>
      )}
    </div>
  )
}

import { deriveAgentTaskStatus, type ObservedTask } from '@marnu/maker-shared/subagents'
import { useContext } from 'react'
import { useSession } from '../../stores/sessions'
import { addressOf } from '../../stores/sessions/subagents'
import { taskOfCall } from '../taskFocus/focusedTasks'
import { RecordContext } from '../taskFocus/recordContext'
import {
  type CallFault,
  endedByUser,
  faultOf,
  isFailedCall,
  isLaunchReceipt,
  readToolCall,
  type ToolCall,
} from './model/toolCalls'

/** The subagent or command of a tool call while it still works, whatever the call has answered. */
export function useWorkingTask(call: ToolCall): ObservedTask | undefined {
  const { sessionId } = addressOf(useContext(RecordContext))
  const { toolUseId } = readToolCall(call.message)
  return useSession(sessionId, ({ tasks }) => taskOfCall(tasks, toolUseId))
}

/** What has become of a call that works on by itself; nothing for one that is over. */
export function callStatus(
  call: ToolCall,
  task: ObservedTask | undefined,
  isTurnRunning: boolean,
): 'running' | CallFault | undefined {
  const { message, result } = call
  if (task) return 'running'
  const status = deriveAgentTaskStatus(undefined, result?.content, {
    persistedStatus: message.agentMeta?.agentTaskStatus,
    resultIsLaunchReceipt: isLaunchReceipt(call),
    resultIsError: isFailedCall(call),
  })
  if (status === 'running' && !isTurnRunning) return isLaunchReceipt(call) ? 'stopped' : faultOf(call)
  return status === 'completed' ? endedByUser(call) : status
}

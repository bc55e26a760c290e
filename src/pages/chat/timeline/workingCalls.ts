import type { AgentTaskUpdate } from '@marnu/maker-shared/agentEvents'
import { deriveAgentTaskStatus, type ObservedTask } from '@marnu/maker-shared/subagents'
import { createContext, useContext } from 'react'
import {
  type CallFault,
  endedByUser,
  faultOf,
  isFailedCall,
  isLaunchReceipt,
  readToolCall,
  type ToolCall,
} from './model/toolCalls'

type WorkingCalls = ReadonlyMap<string, ObservedTask>

/** The tool calls whose subagent or command still works, whatever they have answered. */
export const WorkingCallsContext = createContext<WorkingCalls>(new Map())

export function workingCallsOf(tasks: Readonly<Record<string, AgentTaskUpdate>>): WorkingCalls {
  return new Map(Object.values(tasks).map((task) => [task.toolUseId ?? task.parentToolUseId ?? '', task]))
}

/** What has become of a call that works on by itself; nothing for one that is over. */
export function useCallStatus(call: ToolCall, isTurnRunning: boolean): 'running' | CallFault | undefined {
  const working = useContext(WorkingCallsContext)
  const { message, result } = call
  if (working.has(readToolCall(message).toolUseId ?? '')) return 'running'
  const status = deriveAgentTaskStatus(undefined, result?.content, {
    persistedStatus: message.agentMeta?.agentTaskStatus,
    resultIsLaunchReceipt: isLaunchReceipt(call),
    resultIsError: isFailedCall(call),
  })
  if (status === 'running' && !isTurnRunning) return isLaunchReceipt(call) ? 'stopped' : faultOf(call)
  return status === 'completed' ? endedByUser(call) : status
}

import { normalizeAgentTaskTerminalStatus, type ObservedTask } from '@marnu/maker-shared/subagents'
import { normalizeWorkflowProgressEntries } from '@marnu/maker-shared/workflowProgress'
import type { ClaudeMessage } from './protocol'

/** What the news of a task leave out, because its first one said it. */
export interface KnownTask {
  /** The tool call that began it. */
  readonly parentToolUseId: string | undefined
  /** Claude Code's name of the kind: "local_agent", "local_bash", "local_workflow" … */
  readonly taskType: string | undefined
  /** The call of the subagent that made that call. */
  readonly scopeToolUseId: string | undefined
}

const STATES: Readonly<Record<string, string>> = { killed: 'stopped', pending: 'running', paused: 'running' }

/** News of a subagent or of a command in the background, or nothing when the message has none. */
export function toTaskUpdate(message: ClaudeMessage, known: KnownTask): ObservedTask | undefined {
  const { subtype, task_id: taskId, patch, usage } = message
  if (!taskId || !subtype?.startsWith('task_')) return undefined
  const isUpdate = subtype === 'task_updated'
  const isProgress = subtype === 'task_progress'
  if (isUpdate && !patch?.status && !patch?.error && !patch?.description) return undefined
  const reported = isUpdate ? patch?.status : subtype === 'task_notification' ? message.status : 'running'
  const status = patch?.error ? 'failed' : (STATES[reported ?? ''] ?? reported ?? 'running')
  // While it runs, the description says what it does just now.
  const title = isUpdate ? patch?.description : isProgress ? undefined : message.description
  const summary = isUpdate ? patch?.error : isProgress ? message.description : message.summary
  const { parentToolUseId, taskType, scopeToolUseId } = known
  const workflowProgress = normalizeWorkflowProgressEntries(message.workflow_progress)
  return {
    agentKind: 'claude-code',
    taskId,
    status,
    ...(subtype === 'task_started' && { createdAt: new Date().toISOString() }),
    ...(parentToolUseId && { parentToolUseId }),
    ...(title && { title }),
    ...(summary && { summary }),
    ...(taskType && { taskType }),
    ...(scopeToolUseId && { scopeToolUseId }),
    ...(message.last_tool_name && { lastToolName: message.last_tool_name }),
    ...(usage && { usage: readUsage(usage) }),
    ...(workflowProgress && { workflowProgress }),
    ...(taskType === 'local_agent' && {
      subagentObservation: {
        phase: normalizeAgentTaskTerminalStatus(status) ? 'terminal' : 'progress',
        logicalAgentId: taskId,
        ...(message.run_id && { providerRunId: message.run_id }),
        ...(message.prompt && { prompt: message.prompt }),
        subagentParentContext: 'none',
      },
    }),
  }
}

const readUsage = ({ total_tokens, tool_uses, duration_ms }: NonNullable<ClaudeMessage['usage']>) => ({
  ...(total_tokens !== undefined && { totalTokens: total_tokens }),
  ...(tool_uses !== undefined && { toolUses: tool_uses }),
  ...(duration_ms !== undefined && { durationMs: duration_ms }),
})

import type { AgentMeta, AgentTaskUpdate } from './agentEvents'
import type { ModelUse, UsageByModel } from './modelUse'
import type { WorkflowProgressEntry } from './workflowProgress'

const TRANSCRIPT_UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** The tool call whose subagent said this. Older transcripts name the message before it in the same field. */
export function parentToolUseIdOf(meta: AgentMeta): string | undefined {
  const parent = meta.parentToolUseId ?? meta.parentUuid
  return typeof parent === 'string' && parent && !TRANSCRIPT_UUID.test(parent) ? parent : undefined
}

/**
 * The way in for whoever runs subagents: an `agent_task_update` that says more than the state of its task. One with a
 * `subagentObservation` is recorded as a run of the session, so that it is found again after a restart. What the subagent
 * itself says and does are events whose `agentMeta` has the `parentToolUseId` of its call.
 */
export interface ObservedTask extends AgentTaskUpdate {
  /** The call of the subagent that began it; without one the agent itself did. */
  readonly scopeToolUseId?: string
  readonly lastToolName?: string
  readonly usage?: TaskUsage
  /** What it has used since the update before while no turn ran that this could be a part of. */
  readonly usedBeside?: readonly ModelUse[]
  /** With its end: all that it has used, also as a part of turns. */
  readonly usedInAll?: Pick<UsageByModel, 'byModel' | 'isCostEstimate'>
  /** The whole of it each time. */
  readonly workflowProgress?: readonly WorkflowProgressEntry[]
  readonly subagentObservation?: SubagentObservation
}

/** The end of what a command has written so far. */
export interface TaskOutput {
  readonly output: string
  readonly totalBytes: number
  readonly truncated: boolean
}

export interface TaskUsage {
  readonly totalTokens?: number
  readonly toolUses?: number
  readonly durationMs?: number
}

export interface SubagentObservation {
  readonly phase: 'progress' | 'terminal'
  /** Stays the same when the subagent is resumed. */
  readonly logicalAgentId: string
  /** The agent's own id of this stretch of work. */
  readonly providerRunId?: string
  /** What it was told, where the call doesn't say it. */
  readonly prompt?: string
  readonly subagentParentContext?: ParentContext
}

/** How much a subagent knows of the conversation that began it. */
export type ParentContext = 'none' | 'snapshot' | 'live'

export type AgentTaskStatus = 'running' | AgentTaskEnd
export type AgentTaskEnd = 'completed' | 'failed' | 'stopped'

/** How a subagent or a command ended, whatever its agent calls that; nothing as long as it goes on. */
export function normalizeAgentTaskTerminalStatus(status: unknown): AgentTaskEnd | undefined {
  if (typeof status !== 'string') return undefined
  if (/^(completed|succeeded|success|done)$/i.test(status)) return 'completed'
  if (/^(failed|errored|error)$/i.test(status)) return 'failed'
  return /^(stopped|killed|cancell?ed|aborted|interrupted|shutdown)$/i.test(status) ? 'stopped' : undefined
}

export function isRunningTask({ status }: Pick<AgentTaskUpdate, 'status'>): boolean {
  return normalizeAgentTaskTerminalStatus(status) === undefined
}

interface TaskSigns {
  /** How the host has noted the end on the call. */
  readonly persistedStatus?: unknown
  readonly durableStatus?: unknown
  /** The result only says that the work has begun. */
  readonly resultIsLaunchReceipt?: boolean
  readonly resultIsError?: boolean
}

/** What has become of a subagent, from the latest news of it and the result of the call that started it. */
export function deriveAgentTaskStatus(
  updateStatus: string | undefined,
  resultText: string | undefined,
  { persistedStatus, durableStatus, resultIsLaunchReceipt = false, resultIsError = false }: TaskSigns = {},
): AgentTaskStatus {
  const noted = normalizeAgentTaskTerminalStatus(persistedStatus) ?? normalizeAgentTaskTerminalStatus(durableStatus)
  if (noted) return noted
  const update = updateStatus && (normalizeAgentTaskTerminalStatus(updateStatus) ?? 'running')
  const hasResult = Boolean(resultText?.trim())
  const isReceipt = resultIsLaunchReceipt || durableStatus === 'running'
  if (resultIsError && hasResult && (!update || update === 'running')) return 'failed'
  if (update === 'running' && hasResult && !isReceipt) return 'completed'
  return update || (hasResult ? 'completed' : 'running')
}

export const PI_SUBAGENT_TOOL_NAME = 'marnu_subagent'
export const PI_SUBAGENT_LAUNCHED = 'Marnu subagent launched. The agent is working in the background.'

/** The result of a call only says that its subagent works from now on. */
export function subagentSpawnResultIndicatesRunning(toolName: string, result: string): boolean {
  const text = result.trim().replaceAll('\r\n', '\n')
  if (toolName === PI_SUBAGENT_TOOL_NAME) {
    return text === PI_SUBAGENT_LAUNCHED
  }
  if (toolName === 'Agent' || toolName === 'Task') {
    const isLaunched = text.startsWith('Async agent launched successfully.')
    const tellsWhich = /^agentId: \S/m.test(text) && /^The agent is working in the background\./m.test(text)
    return isLaunched && (tellsWhich || text === 'Async agent launched successfully.')
  }
  const isSpawn = toolName === 'collab:spawnAgent'
  return isSpawn && /^[^:\n]+:[^\S\n]*(running|in[_-]?progress|started|active)[^\S\n]*$/im.test(text)
}

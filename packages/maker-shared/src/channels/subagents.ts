import type { AgentKind } from '../agentKinds'
import type { AgentTaskStatus, ParentContext, TaskOutput } from '../subagents'
import type { TurnUsageDetails } from '../turnUsage'
import { forDevices, push, request } from './define'

export type SubagentActivityKind =
  | 'started'
  | 'progress'
  | 'message'
  | 'question'
  | 'decision'
  | 'resumed'
  | 'steered'
  | 'completed'
  | 'failed'
  | 'stopped'

export interface SubagentActivity {
  /** Rises by one with each entry of a run. */
  readonly sequence: number
  readonly kind: SubagentActivityKind
  readonly status: AgentTaskStatus
  readonly summary?: string
  readonly lastToolName?: string
  readonly occurredAt: number
}

/** What can be done with a subagent. */
export interface SubagentCapabilities {
  readonly viewActivity: boolean
  readonly viewReturnedResult: boolean
  readonly viewFullTranscript: boolean
  readonly resume: boolean
  readonly steer: boolean
  readonly stop: boolean
  readonly parentContext: ParentContext | 'unknown'
}

/** A subagent of a session, as far as its agent has told of it. */
export interface SubagentRun {
  readonly id: string
  readonly agentKind: AgentKind
  /** The call that began it; its messages carry it as their `parentToolUseId`. */
  readonly parentToolUseId: string | null
  readonly title: string
  readonly status: AgentTaskStatus
  readonly startedAt: number
  readonly updatedAt: number
}

export interface SubagentRunPage {
  /** Newest first. */
  readonly runs: readonly SubagentRun[]
  /** Where the next page begins; null at the end. */
  readonly nextCursor: string | null
}

export interface SubagentRunDetail extends SubagentRun {
  readonly prompt: string
  /** What it gave back to the agent that began it; empty as long as it works. */
  readonly returnedResult: string
  readonly capabilities: SubagentCapabilities
  readonly activity: readonly SubagentActivity[]
  /** What it took, once it has ended and as far as its agent tells. */
  readonly usage?: TurnUsageDetails
}

export interface SubagentRunsChanged {
  readonly sessionId: string
  readonly runId: string
  readonly created: boolean
  readonly firstForSession: boolean
}

export type TaskOutputTail =
  ({ readonly ok: true } & TaskOutput) | { readonly ok: false; readonly reason: 'not-running' | 'unreadable' }

/** Runs of subagents and what they did. */
export const subagentChannels = {
  maker: {
    subagents: {
      list: request<(sessionId: string, cursor?: string) => SubagentRunPage>('maker:subagents:list', forDevices),
      /** By the id of the run, or by any other name of the subagent, such as the call that began it. */
      get: request<(sessionId: string, runIdOrAlias: string) => SubagentRunDetail | null>(
        'maker:subagents:get',
        forDevices,
      ),
      /** Lets one that has ended go on with this. Its agent hears of what comes of it. */
      resume: request<(sessionId: string, runIdOrAlias: string, prompt: string) => void>(
        'maker:subagents:resume',
        forDevices,
      ),
      onRunsChanged: push<SubagentRunsChanged>('maker:subagents:runs-changed', { topics: ['session'] }),
    },
    readBackgroundTaskOutputTail: request<(sessionId: string, taskId: string) => TaskOutputTail>(
      'maker:background-task:output-tail',
      forDevices,
    ),
  },
}

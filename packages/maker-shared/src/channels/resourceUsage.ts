import type { AgentKind } from '../agentKinds'
import { push, request } from './define'

/** One process, or several that do the same. */
export interface ProcessUsage {
  readonly kind: 'main' | 'renderer' | 'gpu' | 'utility' | `agent-${AgentKind}`
  /** Of a utility: the browser that shows the windows with its helpers, or what the host itself has started. */
  readonly label?: 'browser' | 'tools'
  /** The session that an agent works for, when the process belongs to one alone. */
  readonly sessionId?: string
  /** The first of them. */
  readonly pid: number
  readonly processCount: number
  /** Of one processor core; null until two samples can be compared. */
  readonly cpuPercent: number | null
  readonly memoryBytes: number
}

/** What the app and its agents use of processor and memory. */
export const resourceUsageChannels = {
  processMonitor: {
    /** Samples go to this window until it unsubscribes or closes. */
    subscribe: request<() => void>('process-monitor:subscribe'),
    unsubscribe: request<() => void>('process-monitor:unsubscribe'),
    onSample: push<readonly ProcessUsage[]>('process-monitor:sample'),
    /** Ends an agent with all that it runs. False when it has ended already. */
    terminateAgent: request<(pid: number) => boolean>('process-monitor:terminate-agent'),
  },
}

import type { AgentKind } from './agentKinds'
import { firstFreeName } from './slugs'

/** How the last task of a worker ended, or "running". "idle": it has none. */
export const WORKER_STATUSES = ['idle', 'running', 'done', 'error'] as const
export type WorkerStatus = (typeof WORKER_STATUSES)[number]

export interface OrcaTeamRecord {
  readonly id: string
  readonly leadSessionId: string
  /** Every other than "active" counts as ended. */
  readonly status: string
}

/** A session that works for another one. */
export interface OrcaWorkerRecord {
  readonly id: string
  readonly teamId: string
  readonly leadSessionId: string
  readonly sessionId: string
  readonly status: WorkerStatus
  /** On which it works, when it has a worktree of its own. */
  readonly worktreeBranch: string | null
  /** By which its lead calls it, unique in the team. */
  readonly label: string
  readonly role: string
  /** Its lead deals with this one now. */
  readonly focused: boolean
  /** Since when its agent sleeps. */
  readonly idleSince: string | null
  readonly createdAt: string
  readonly session: {
    readonly title: string
    readonly agentKind: AgentKind
    readonly workingDir: string
    readonly model: string
    readonly effort: string | null
  }
}

export interface WorkerRequest {
  /** Of the worker's session. Who asks again with the same one, not having heard the answer, gets no second worker. */
  readonly sessionId?: string
  readonly label?: string
  readonly role?: string
  readonly task?: string
  /** Of the lead, unless something is said here. */
  readonly agentKind?: AgentKind
  readonly model?: string
  readonly providerId?: string | null
  readonly effort?: string | null
  readonly fastMode?: boolean
  /** It works in a worktree of its own, which begins where its lead's folder stands. */
  readonly ownWorktree?: boolean
}

export interface TeamLimits {
  /** With more workers than these the lead is told that they are many. */
  readonly workerSoftLimit: number
  readonly workerHardLimit: number
  /** So long after its work the agent of a worker stays at hand; 0: for ever. */
  readonly workerIdleReleaseMinutes: number
}

export const TEAM_LIMIT_DEFAULTS: TeamLimits = {
  workerSoftLimit: 5,
  workerHardLimit: 10,
  workerIdleReleaseMinutes: 30,
}
export const MOST_WORKERS = 20
export const MOST_IDLE_MINUTES = 120

export const MAX_LABEL_CHARS = 32

/** A label for what somebody wrote: "Look at the tests!" becomes "look-at-the-tests". */
export function makeWorkerLabel(text: string, taken: readonly string[] = []): string {
  const slug = text
    .trim()
    .slice(0, 10 * MAX_LABEL_CHARS)
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '-')
  // Short text: cut above.
  const words = slug.replace(/^-+|-+$/g, '').slice(0, 24)
  // Short text: it has 24 letters.
  const base = words.replace(/-+$/, '') || 'worker'
  return firstFreeName(base, taken)
}

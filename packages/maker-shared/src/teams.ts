import type { AgentKind } from './agentKinds'
import type { TurnRights } from './authority'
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
  /** On which other computer of the account its session lives; null: on that of its lead. */
  readonly computer: WorkersComputer | null
}

export interface WorkersComputer {
  readonly deviceId: string
  readonly name: string
  readonly isReachable: boolean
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
  /** The other computer on which it works, with the models of that one. */
  readonly deviceId?: string
  /** A folder there that the user works in. Without one the worker gets a folder of its own. */
  readonly folder?: string
}

/** A worker that the lead asks another computer for. */
export interface WorkerElsewhere extends Pick<WorkerRequest, 'role' | 'ownWorktree' | 'folder'> {
  readonly sessionId: string
  readonly label: string
  readonly agentKind: AgentKind
  /** That of the lead is only a wish: the other computer may have others. */
  readonly model: string
  readonly isModelWanted: boolean
  readonly providerId: string | null
  readonly effort: string | null
  readonly fastMode: boolean
  readonly planMode: boolean
  /** Of the lead's turn: it may do no more. */
  readonly rights: TurnRights
  readonly leadSessionId: string
  readonly leadTitle: string
}

/** How it begins there. */
export interface WorkerBegun extends Pick<OrcaWorkerRecord, 'worktreeBranch'> {
  readonly session: OrcaWorkerRecord['session']
}

/** What a lead says to a worker on another computer. */
export interface WordElsewhere {
  /** Sent twice, it counts once. */
  readonly clientId: string
  readonly text: string
  readonly rights: TurnRights
}

/** What the lead's computer knows of a worker: it hears as soon as that is no longer so. */
export interface KnownOfWorker {
  readonly sessionId: string
  readonly status: WorkerStatus | null
  /** The reports that the lead has. */
  readonly heard: readonly string[]
}

export interface NewsOfWorker {
  readonly sessionId: string
  /** Null: it is no worker any more. */
  readonly status: WorkerStatus | null
  readonly reports: readonly { readonly id: string; readonly text: string }[]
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
    .replace(/[^a-z0-9_]+/g, '-')
    .replace(/^-/, '')
    .slice(0, 24)
  const base = slug.replace(/-$/, '') || 'worker'
  return firstFreeName(base, taken)
}

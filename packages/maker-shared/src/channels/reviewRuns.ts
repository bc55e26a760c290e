import { isRecord } from '../records'
import { forDevices, push, request } from './define'

/** The role of the message that tells of a review, in the session that is reviewed. */
export const REVIEW_RUN_ROLE = 'review_run'

/** The input that brings the findings to the working agent, by its run. */
export const reviewFollowUpId = (runId: string) => `review-follow-up:${runId}`
export const isReviewFollowUp = ({ clientId }: { readonly clientId: string }) =>
  clientId.startsWith(reviewFollowUpId(''))

/** How a review ended that has no result. */
export const REVIEW_FAILURES = [
  /** The app ended, or lost the data, while it ran. */
  'interrupted',
  /** The user stopped it. */
  'stopped',
  /** The reviewed session was archived or deleted. */
  'session-closed',
  /** Another review of the same session was still running. */
  'busy',
  /** The session works on another computer. */
  'remote',
  /** Too many files kept changing while they were read. */
  'changing',
  'agent-failed',
  'no-answer',
  'timed-out',
  'failed',
] as const
export type ReviewFailure = (typeof REVIEW_FAILURES)[number]

const TARGET_KINDS = ['changes', 'artifacts', 'task', 'mixed'] as const
export type ReviewTargetKind = (typeof TARGET_KINDS)[number]

/** The process that runs a review. */
export interface ReviewRunOwner {
  readonly instanceId: string
  readonly processId: number
  readonly liveness?: { readonly version: 1; readonly port: number; readonly token: string }
}

/** What the card's message says of its review, as `reviewRun` in its metadata. */
export interface ReviewRunMeta {
  readonly version: 1
  readonly runId: string
  readonly sourceSessionId: string
  readonly status: 'running' | 'completed' | 'failed'
  readonly targetKind: ReviewTargetKind
  readonly startedAt: number
  readonly completedAt?: number
  readonly reviewerSessionId?: string
  readonly owner?: ReviewRunOwner
  readonly failureCode?: ReviewFailure
}

/** The value itself when it is a sound one, else null. */
export function readReviewRunOwner(value: unknown): ReviewRunOwner | null {
  if (!isRecord(value)) return null
  const { instanceId, processId, liveness } = value
  const isSound =
    typeof instanceId === 'string' &&
    instanceId !== '' &&
    isBetween(processId, 1, Number.MAX_SAFE_INTEGER) &&
    (liveness === undefined || isLiveness(liveness))
  return isSound ? (value as unknown as ReviewRunOwner) : null
}

export function readReviewRunMeta(value: unknown): ReviewRunMeta | null {
  if (!isRecord(value)) return null
  const { version, runId, sourceSessionId, status, targetKind, startedAt, reviewerSessionId, owner, failureCode } =
    value
  const isSound =
    version === 1 &&
    typeof runId === 'string' &&
    typeof sourceSessionId === 'string' &&
    isOneOf(['running', 'completed', 'failed'], status) &&
    isOneOf(TARGET_KINDS, targetKind) &&
    typeof startedAt === 'number' &&
    (reviewerSessionId === undefined || (typeof reviewerSessionId === 'string' && reviewerSessionId !== '')) &&
    (owner === undefined || readReviewRunOwner(owner) !== null) &&
    (failureCode === undefined || isOneOf(REVIEW_FAILURES, failureCode))
  return isSound ? (value as unknown as ReviewRunMeta) : null
}

function isLiveness(value: unknown): boolean {
  if (!isRecord(value)) return false
  const { version, port, token } = value
  return version === 1 && isBetween(port, 1, 65_535) && typeof token === 'string' && isBetween(token.length, 16, 256)
}

const isBetween = (value: unknown, least: number, most: number) =>
  Number.isSafeInteger(value) && Number(value) >= least && Number(value) <= most

const isOneOf = (values: readonly string[], value: unknown) => typeof value === 'string' && values.includes(value)

/** What the reviewer looks at just now. */
export interface ReviewStep {
  /** The one that is reviewed. */
  readonly sessionId: string
  readonly runId: string
  readonly kind: 'read' | 'search'
  /** A file or folder below the one that is reviewed, or what is searched for. */
  readonly target: string
}

/** Reviews by a second agent that only reads. Their cards are messages of the reviewed session. */
export const reviewRunChannels = {
  reviewRuns: {
    /** Reviews what the session has done; `focus` is what the user wants looked at above all. */
    start: request<(of: { sessionId: string; focus?: string }) => { runId: string }>('review-runs:start', forDevices),
    /** False when no review of the session runs. */
    stop: request<(of: { sessionId: string }) => { stopped: boolean }>('review-runs:stop', forDevices),
    onStep: push<ReviewStep>('review-runs:step', { topics: ['session'] }),
  },
}

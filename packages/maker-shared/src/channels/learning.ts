import { isRecord } from '../records'
import { request } from './define'
import type { SkillRefusal, SkillResult } from './skills'

/** The role of the message that tells how a skill is learned, in the session where the user asked for it. */
export const LEARN_RUN_ROLE = 'learn_run'

const LEARN_STATUSES = [
  /** Earlier sessions are searched. */
  'collecting',
  /** An agent writes the skill. */
  'distilling',
  /** The user has to say what becomes of the proposal. */
  'awaiting-review',
  'applied',
  'discarded',
  'cancelled',
  /** The proposal was too old. */
  'expired',
  'failed',
] as const
export type LearnStatus = (typeof LEARN_STATUSES)[number]

/** Why there is no proposal, or why it stayed as it was when the user wanted another one. */
const LEARN_FAILURES = [
  /** The app ended, or lost the data, meanwhile. */
  'interrupted',
  'agent-failed',
  'timed-out',
  /** The agent saw nothing in the sessions that is worth a skill. */
  'nothing-found',
  /** What the agent wrote is no skill. */
  'no-skill',
  /** The skill hub has none by the name that the user gave, or can't be reached. */
  'no-hub-skill',
  'failed',
] as const
export type LearnFailure = (typeof LEARN_FAILURES)[number]

/** What the card's message says of its run, as `learnRun` in its metadata. What is null isn't known, or not so. */
export interface LearnRun {
  readonly version: 1
  readonly runId: string
  readonly status: LearnStatus
  /** The session where the user asked for it. */
  readonly originSessionId: string
  /** The one in which an agent writes the skill. No list shows it. */
  readonly sessionId: string
  readonly startedAt: number
  readonly updatedAt: number
  /** The name of the proposed skill. */
  readonly skillName: string | null
  /** When to use it. */
  readonly description: string | null
  /** The agent changes the proposal as the user wished. */
  readonly isRevising: boolean
  readonly failure: LearnFailure | null
  /** What the agent said of the failure. */
  readonly detail: string | null
}

export function readLearnRun(value: unknown): LearnRun | null {
  if (!isRecord(value) || value.version !== 1) return null
  const { runId, status, originSessionId, sessionId, startedAt, updatedAt, isRevising } = value
  const textOrNull = (text: unknown) => (typeof text === 'string' ? text : null)
  const known = LEARN_STATUSES.find((one) => one === status)
  if (!known || typeof runId !== 'string' || typeof originSessionId !== 'string' || typeof sessionId !== 'string') {
    return null
  }
  return {
    version: 1,
    runId,
    status: known,
    originSessionId,
    sessionId,
    startedAt: Number(startedAt) || 0,
    updatedAt: Number(updatedAt) || 0,
    skillName: textOrNull(value.skillName),
    description: textOrNull(value.description),
    isRevising: isRevising === true,
    failure: LEARN_FAILURES.find((one) => one === value.failure) ?? null,
    detail: textOrNull(value.detail),
  }
}

/** Whether an agent works on it. */
export const isLearning = ({ status, isRevising }: LearnRun): boolean =>
  status === 'collecting' || status === 'distilling' || isRevising

interface ProposedFile {
  readonly path: string
  /** Empty for a new file. */
  readonly before: string
  readonly after: string
}

/** What installing the proposal would change. */
export interface SkillProposal {
  readonly ok: true
  readonly name: string
  /** A skill of the user that has this name is changed. */
  readonly isUpdate: boolean
  readonly files: readonly ProposedFile[]
  /** What it wants to run or to be allowed without a question. */
  readonly wishes: readonly string[]
  /** Stands for all that is shown: only that is installed. */
  readonly seen: string
}

export interface LearnRunKey {
  /** The session where the user asked for it. */
  readonly sessionId: string
  readonly runId: string
}

/** Skills that the app learns from earlier sessions. What becomes of a run, its message in the session tells. */
export const learningChannels = {
  learn: {
    getProposalDiff: request<(run: LearnRunKey) => SkillProposal | SkillRefusal>('learn:get-proposal-diff'),
    /** Installs what the user has seen. */
    apply: request<(run: LearnRunKey, seen: string) => SkillResult>('learn:apply'),
    /** Has the agent change the proposal. */
    revise: request<(run: LearnRunKey, wish: string) => void>('learn:revise'),
    discard: request<(run: LearnRunKey) => void>('learn:discard'),
    /** Ends the work of the agent. A proposal that was there before stays. */
    cancel: request<(run: LearnRunKey) => void>('learn:cancel'),
  },
}

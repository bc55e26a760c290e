import { isRecord } from './records'

/**
 * On what a decision rests that the user did not make. The first four allow, the others leave it to the user, and a model
 * can do both.
 */
const REVIEW_GROUNDS = [
  /** It only reads, or changes nothing that matters. */
  'harmless',
  /** It writes a file in the folders that the agent works in. */
  'own-folder',
  /** The user has allowed exactly this for good. */
  'standing',
  /** The reviewer of the agent's own program has allowed it. */
  'agent',
  'model',
  /** Keys, passwords, and files that run by themselves later on: these are always the user's decision. */
  'always-asked',
  /** Nothing tells what it would do. */
  'unclear',
  /** No model gave a verdict in time. */
  'no-verdict',
] as const

export type ReviewGround = (typeof REVIEW_GROUNDS)[number]

/** What makes something always the user's decision. */
export const ALWAYS_ASKED_ABOUT = [
  'secrets',
  /** Nobody can tell what it reads, and there are some. */
  'secrets-in-reach',
  'runs-later',
  'forced-push',
  'deletion',
  'elsewhere',
  'network',
] as const

export type AlwaysAskedAbout = (typeof ALWAYS_ASKED_ABOUT)[number]

/** What was decided about a tool call without the user, as its row keeps it. */
export interface ReviewedPermission {
  readonly behavior: 'allow' | 'deny'
  readonly ground: ReviewGround
  /** In the words of the model. */
  readonly reason?: string
}

export function readReviewedPermission(value: unknown): ReviewedPermission | undefined {
  if (!isRecord(value) || !REVIEW_GROUNDS.some((ground) => ground === value.ground)) return undefined
  return value as unknown as ReviewedPermission
}

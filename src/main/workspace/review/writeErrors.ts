import { IpcError, isIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../../foundation/errorCode'
import { GitRunError, gitErrorText } from './runGit'

type Kind = 'stale' | 'no-remote' | 'lease-expired' | 'generic'

class GitReviewError extends Error {
  readonly kind: Kind
  /** Git's own words. */
  readonly stderr: string | undefined
  constructor(message: string, { kind = 'generic', stderr }: { readonly kind?: Kind; readonly stderr?: string } = {}) {
    super(message)
    this.name = new.target.name
    this.kind = kind
    this.stderr = stderr
  }
}

/** Staging or discarding was refused or failed. "stale": the repository is not what the user saw. */
export class GitReviewStageError extends GitReviewError {}
export class GitReviewCommitError extends GitReviewError {}
export class GitReviewPushError extends GitReviewError {}

export function staleError(what: string): GitReviewStageError {
  return new GitReviewStageError(`${what}; refresh and retry`, { kind: 'stale' })
}

/** Turns a failure of git into one that tells the user what git said. Others pass. */
export function asReviewError(
  error: unknown,
  ReviewError: typeof GitReviewStageError | typeof GitReviewCommitError | typeof GitReviewPushError,
): unknown {
  if (!(error instanceof GitRunError)) return error
  return new ReviewError(gitErrorText(error), error.stderr ? { stderr: error.stderr } : {})
}

const CODES = {
  stale: 'STALE_DIFF',
  'lease-expired': 'PUSH_LEASE_EXPIRED',
  'no-remote': 'PUSH_NO_REMOTE',
  generic: 'PRECONDITION_FAILED',
} as const

/** What the page gets: a headline, and git's words in the lines below it. */
export function mapWriteError(error: unknown): Error {
  if (isIpcError(error)) return error
  if (!(error instanceof GitReviewError)) return new IpcError('INTERNAL', errorText(error))
  const details = error.stderr?.trim()
  const isSaid = !details || error.message.includes(details)
  return new IpcError(CODES[error.kind], isSaid ? error.message : `${error.message}\n${details}`)
}

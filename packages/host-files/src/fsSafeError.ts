/**
 * A refusal carries one of these fixed codes beside its free-text message, so a caller can branch
 * on `code` without reading the wording.
 */
export type FsSafeCode =
  | 'invalid-path'
  | 'not-found'
  | 'outside-workspace'
  | 'path-alias'
  | 'not-file'
  | 'hardlink'
  | 'path-mismatch'
  | 'denied-path'
  | 'too-large'
  | 'already-exists'
  | 'helper-failed'
  | 'helper-unavailable'

/** Why a file below a root is not touched. */
export class FsSafeError extends Error {
  override readonly name = 'FsSafeError'
  constructor(
    readonly code: FsSafeCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options)
  }
}

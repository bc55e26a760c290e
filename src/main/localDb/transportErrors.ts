/*
 * An error whose `code` tells whether a failed request had been sent, with a `cause` only if one
 * was given.
 */
import type { DbTransportErrorCode } from './types'

export class DbTransportError extends Error {
  constructor(
    readonly code: DbTransportErrorCode,
    message: string,
    cause?: unknown,
  ) {
    super(message, cause === undefined ? undefined : { cause })
    this.name = 'DbTransportError'
  }
}

export function createDbTransportError(code: DbTransportErrorCode, message: string, cause?: unknown): DbTransportError {
  return new DbTransportError(code, message, cause)
}

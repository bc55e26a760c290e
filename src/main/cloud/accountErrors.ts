import { IpcError, isIpcErrorCode, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { AuthApiError } from '../accounts'
import { errorCode } from '../foundation/errorCode'

/** What a page may know of a failed request for a saved account. */
const TOLD = new Set([
  'INVALID_AUTH_ACTION',
  'PASSIVE_AUTH_MUTATION_BLOCKED',
  'ACCOUNT_NOT_FOUND',
  'ACCOUNT_REAUTH_REQUIRED',
  'REGION_MISMATCH',
  'CREDENTIAL_STORE_UNAVAILABLE',
  'AUTH_FLOW_SUPERSEDED',
])
/** The service was not reached, or something else has answered in its place. */
const UNREACHED = new Set(['NETWORK_ERROR', 'REQUEST_TIMEOUT', 'INVALID_RESPONSE', 'AUTH_SERVICE_UNAVAILABLE'])
const GENERAL = 'Saved account operation failed'

export function throwAuthAccountIpcError(error: unknown): never {
  if (error instanceof IpcError) throw error
  const code = errorCode(error)
  const text = error instanceof Error ? error.message : GENERAL
  if (code !== undefined && TOLD.has(code) && isIpcErrorCode(code)) return throwIpcError(code, text)
  const isUnreached =
    error instanceof AuthApiError && (UNREACHED.has(error.code) || error.status === 429 || error.status >= 500)
  return isUnreached ? throwIpcError('AUTH_SERVICE_UNAVAILABLE', text) : throwIpcError('INTERNAL', GENERAL)
}

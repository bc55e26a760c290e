import { IpcError, isIpcErrorCode, throwIpcError } from '@marnu/maker-shared/ipcErrors'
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
const GENERAL = 'Saved account operation failed'

export function throwAuthAccountIpcError(error: unknown): never {
  if (error instanceof IpcError) throw error
  const code = errorCode(error)
  if (code === undefined || !TOLD.has(code) || !isIpcErrorCode(code)) return throwIpcError('INTERNAL', GENERAL)
  return throwIpcError(code, error instanceof Error ? error.message : GENERAL)
}

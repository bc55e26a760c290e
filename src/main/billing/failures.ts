/*
 * Turns whatever a failed billing or balance request threw into an IpcError with a fixed message.
 * An IpcError passes through as it is; a ServerApiError is looked up by its code or status, and
 * anything else gets the general failure. Both functions never return, so they can stand in a
 * catch handler without changing the type of the answer.
 */
import { IpcError, type IpcErrorCode, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { ServerApiError } from '../cloud'

/** Whoever reads the error knows these; no other word of the service reaches a page. */
const OWN_CODES: Readonly<Record<string, string>> = {
  PLAN_CHANGE_RENEWAL_PREPAID: 'next renewal is already paid',
  PLAN_CHANGE_NOT_AVAILABLE: 'target plan is not available',
  RESUME_NOT_AVAILABLE: 'subscription is not resumable',
}

/**
 * Passed along with each request as the codes that may survive redaction, so a new entry in the
 * table above is let through as well.
 */
export const BILLING_ERROR_CODES = Object.keys(OWN_CODES)

type Outcome = readonly [code: IpcErrorCode, message: string]

const OF_BILLING: Readonly<Record<number, Outcome>> = {
  400: ['INVALID_PARAMS', 'billing request was rejected'],
  401: ['PERMISSION_DENIED', 'billing request is not authorized'],
  403: ['PERMISSION_DENIED', 'billing request is not authorized'],
  404: ['NOT_FOUND', 'billing resource was not found'],
  409: ['PRECONDITION_FAILED', 'billing request conflicts with the current state'],
  412: ['PRECONDITION_FAILED', 'billing request conflicts with the current state'],
}

/**
 * Statuses such as 400 and 409 have no entry here and end as MODEL_ACCESS_FAILED.
 */
const OF_BALANCE: Readonly<Record<number, Outcome>> = {
  401: ['PERMISSION_DENIED', 'balance request is not authorized'],
  403: ['PERMISSION_DENIED', 'balance request is not authorized'],
  404: ['NOT_FOUND', 'balance account is not provisioned'],
  501: ['UNSUPPORTED_CAPABILITY', 'balance is not supported for this account'],
}

export function throwBillingFetchError(error: unknown): never {
  if (error instanceof IpcError) throw error
  const { code = '', statusCode = 0 } = error instanceof ServerApiError ? error : {}
  // A known code wins over the status: PLAN_CHANGE_NOT_AVAILABLE with a 409 keeps its own message.
  // Object.hasOwn keeps inherited names such as toString from matching.
  const message = Object.hasOwn(OWN_CODES, code) ? OWN_CODES[code] : undefined
  if (message) throwIpcError(code as IpcErrorCode, message)
  throwIpcError(...(OF_BILLING[statusCode] ?? (['INTERNAL', 'billing service request failed'] as const)))
}

export function throwBalanceFetchError(error: unknown): never {
  if (error instanceof IpcError) throw error
  const { statusCode = 0 } = error instanceof ServerApiError ? error : {}
  throwIpcError(...(OF_BALANCE[statusCode] ?? (['MODEL_ACCESS_FAILED', 'balance service request failed'] as const)))
}

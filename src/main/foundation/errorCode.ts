import { errorCode } from '@marnu/host-files/errorCode'

export { errorCode }

export function errorText(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

const TRANSIENT_NETWORK_CODES = new Set([
  'ETIMEDOUT',
  'ECONNRESET',
  'ECONNREFUSED',
  'ECONNABORTED',
  'ENETUNREACH',
  'ENETDOWN',
  'EHOSTUNREACH',
  'EHOSTDOWN',
  'ENOTFOUND',
  'EAI_AGAIN',
  'UND_ERR_SOCKET',
  'UND_ERR_CONNECT_TIMEOUT',
])

/** A fault of the connection that may be gone at the next try. */
export function isTransientNetworkError(error: unknown): boolean {
  const code = errorCode(error)
  return code !== undefined && TRANSIENT_NETWORK_CODES.has(code)
}

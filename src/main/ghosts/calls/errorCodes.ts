/** What a plug-in may say about a call that failed. Other codes are the app's own, or nobody's. */
const CODES = new Set([
  ...['INVALID_REQUEST', 'INVALID_ARGS', 'INVALID_VALUE', 'NOT_FOUND', 'ALREADY_EXISTS', 'CONFLICT', 'TOO_LARGE'],
  ...['UNAUTHORIZED', 'AUTH_EXPIRED', 'NO_ACCOUNT', 'PERMISSION_DENIED', 'SETUP_REQUIRED', 'RATE_LIMITED'],
  ...['CANCELLED', 'TIMEOUT', 'UNAVAILABLE', 'UNSUPPORTED', 'NETWORK_ERROR', 'UPSTREAM_ERROR'],
  ...['CONNECTION_FAILED', 'PRECONDITION_FAILED', 'NODE_REQUEST_FAILED', 'MCP_REQUEST_FAILED'],
])

export const errorCodeOf = (value: unknown): string =>
  typeof value === 'string' && CODES.has(value) ? value : 'INTERNAL'

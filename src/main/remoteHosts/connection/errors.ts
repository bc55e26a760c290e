import { IpcError, type IpcErrorCode } from '@marnu/maker-shared/ipcErrors'
import { errorText } from '../../foundation/errorCode'

type SshErrorCode = Extract<IpcErrorCode, `SSH_${string}`>

/** A failure whose reason is known. */
export class SshError extends Error {
  override readonly name = 'SshError'
  readonly code: SshErrorCode
  constructor(code: SshErrorCode, message: string, options?: ErrorOptions) {
    super(message, options)
    this.code = code
  }
}

const AUTH_FAILURES = [
  'all configured authentication',
  'authentication failed',
  'auth failed',
  'permission denied',
  'no matching authentication',
  // Of the hints that take the place of such messages.
  'has no key the remote accepts',
  'was rejected by the remote',
]

/** Whoever asks again with the same keys gets the same answer, until the host locks the address out. */
export function isAuthFailure(message: string): boolean {
  const text = message.toLowerCase()
  return AUTH_FAILURES.some((part) => text.includes(part))
}

export function classifyConnectFailure(error: unknown): { readonly code: SshErrorCode; readonly msg: string } {
  const msg = errorText(error)
  if (error instanceof SshError) return { code: error.code, msg }
  return { code: isAuthFailure(msg) ? 'SSH_AUTH_FAILED' : 'SSH_CONNECT_FAILED', msg }
}

/** As pages hear of it. */
export function toIpcError(error: unknown, redact: (text: string) => string = (text) => text): IpcError {
  const { code, msg } = classifyConnectFailure(error)
  return new IpcError(code, redact(msg))
}

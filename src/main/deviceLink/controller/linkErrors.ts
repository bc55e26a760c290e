import { type IpcErrorCode, isIpcError, isIpcErrorCode, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode, errorText } from '../../foundation/errorCode'
import type { RemoteInvokeResult } from '../types'

/** By what the line, or the other computer, calls it. */
const CODES: Readonly<Record<string, IpcErrorCode>> = {
  ACCESS_REVOKED: 'DEVICE_LINK_ACCESS_REVOKED',
  BACKPRESSURE: 'DEVICE_LINK_BUSY',
  CHANNEL_NOT_ALLOWED: 'DEVICE_LINK_CHANNEL_NOT_ALLOWED',
  DEVICE_OFFLINE: 'DEVICE_LINK_DEVICE_OFFLINE',
  INVOKE_TIMEOUT: 'DEVICE_LINK_TIMEOUT',
  LINK_CLOSED: 'DEVICE_LINK_NOT_CONNECTED',
  LINK_NOT_OPEN: 'DEVICE_LINK_NOT_CONNECTED',
  NOT_CONNECTED: 'DEVICE_LINK_NOT_CONNECTED',
  PAYLOAD_TOO_LARGE: 'INVALID_PARAMS',
  PEER_OFFLINE: 'DEVICE_LINK_DEVICE_OFFLINE',
  PEER_RESET: 'DEVICE_LINK_NOT_CONNECTED',
  REMOTE_DISABLED: 'DEVICE_LINK_REMOTE_DISABLED',
  TIMEOUT: 'DEVICE_LINK_TIMEOUT',
  VERSION_MISMATCH: 'DEVICE_LINK_VERSION_MISMATCH',
}

const codeOf = (code: string | undefined): IpcErrorCode | undefined =>
  code !== undefined && Object.hasOwn(CODES, code) ? CODES[code] : undefined

/** What kept a request from the other computer, in the codes that pages know. */
export function throwLinkError(error: unknown): never {
  if (isIpcError(error)) throw error
  throwIpcError(codeOf(errorCode(error)) ?? 'DEVICE_LINK_UNAVAILABLE', errorText(error))
}

/** The other computer lets this one in no more. */
export const isShutOutThere = (error: unknown): boolean =>
  isIpcError(error) && (error.code === 'DEVICE_LINK_ACCESS_REVOKED' || error.code === 'DEVICE_LINK_REMOTE_DISABLED')

/** The answer of the other computer; its own error is raised as if it had happened here. */
export function unwrapAnswer(answer: RemoteInvokeResult): unknown {
  if (answer.ok) return answer.result
  const { code, message } = answer.error
  const refused = codeOf(code)
  if (refused) throwIpcError(refused, message)
  const [, named = '', text = message] = /^\[([A-Z][A-Z_]{1,63})\] (.*)$/s.exec(message) ?? []
  throwIpcError(isIpcErrorCode(named) ? named : (codeOf(named) ?? 'INTERNAL'), text)
}

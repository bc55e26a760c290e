import { findMoveFailure, type MoveFailure } from '@marnu/maker-shared/deviceLink/moves'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode, errorText } from '../../foundation/errorCode'

/** By which both computers, and the window, know why a session stays where it is. */
export const refuseMove = (failure: MoveFailure, text: string): never =>
  throwIpcError('PRECONDITION_FAILED', `${failure}: ${text}`)

export function moveFailureOf(error: unknown): MoveFailure {
  const text = errorText(error)
  const named = findMoveFailure(text)
  if (named) return named
  const code = errorCode(error) ?? ''
  if (/ENOSPC|EDQUOT/.test(`${code} ${text}`)) return 'MIGRATION_NO_SPACE'
  if (text.includes('changed during archive')) return 'MIGRATION_WORKSPACE_CHANGED'
  if (code === 'DEVICE_LINK_CHANNEL_NOT_ALLOWED' || code === 'UNSUPPORTED_CAPABILITY') return 'MIGRATION_UNSUPPORTED'
  if (/DEVICE_LINK_(?:ACCESS_REVOKED|REMOTE_DISABLED|CONTROL_DISABLED)/.test(code)) return 'MIGRATION_TARGET_NOT_READY'
  return code.startsWith('DEVICE_LINK_') ? 'MIGRATION_TRANSFER_FAILED' : 'MIGRATION_FAILED'
}

/** The line is cut, or the other app begins anew: a little later it may answer. */
export const isPassing = (error: unknown): boolean =>
  /^DEVICE_LINK_(?:BUSY|DEVICE_OFFLINE|NOT_CONNECTED|TIMEOUT|UNAVAILABLE)$/.test(errorCode(error) ?? '')

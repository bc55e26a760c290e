import { IpcError, type IpcErrorCode } from '@marnu/maker-shared/ipcErrors'

const CODES = {
  'source-not-found': 'NOT_FOUND',
  'file-invalid': 'GHOST_FILE_INVALID',
  'host-unsupported': 'GHOST_HOST_UNSUPPORTED',
  'already-installed': 'ALREADY_EXISTS',
  'not-installed': 'NOT_FOUND',
  'command-conflict': 'GHOST_COMMAND_CONFLICT',
  'state-changed': 'PRECONDITION_FAILED',
} as const satisfies Record<string, IpcErrorCode>

/** Why a plug-in could not be installed, updated or removed. Windows get it as it is. */
export class GhostInstallError extends IpcError {
  readonly reason: string
  readonly failure: keyof typeof CODES
  constructor(failure: keyof typeof CODES, reason: string) {
    super(CODES[failure], reason)
    this.failure = failure
    this.reason = reason
  }
}

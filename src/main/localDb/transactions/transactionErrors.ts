import type { IpcErrorCode } from '@marnu/maker-shared/ipcErrors'

/** An error whose message and code reach the caller unchanged, also from the database worker. */
export class CodedError extends Error {
  constructor(
    readonly code: IpcErrorCode,
    message: string,
  ) {
    super(message)
    this.name = 'CodedError'
  }
}

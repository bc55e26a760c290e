/*
 * Turns trouble with the SSH configuration into IPC errors that a page can show, and logs it on
 * the way. One function guards the reading before a change, the other translates what a failed
 * write threw. The log of a failed write gets only the error's type and a plain code, since
 * messages may hold paths or host names.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { HostConfigs } from '../config'

/** Before each change: nobody edits what can't be read. */
export async function readLatestSshConfigOrThrow(configs: HostConfigs, log: Logger) {
  const read = await configs.read()
  // A diagnostic stops the change even though `read` itself did not throw.
  if (!read.diagnostic) return read
  const { path, kind, message } = read.diagnostic
  log.warn('SSH config diagnostic before mutation', { path, kind, error: message })
  return throwIpcError('SSH_CONFIG_IO_FAILED', `The SSH configuration cannot be read: ${message} (${path})`)
}

/** A code that says nothing of the user's. */
const plainCode = (error: unknown) => {
  const code = errorCode(error)
  // "ENOENT" passes, while a code with a slash, a space or small letters is dropped.
  return code && /^[A-Z0-9_]{1,64}$/.test(code) ? code : undefined
}

export const errorFacts = (error: unknown) => ({
  errorType: error instanceof Error ? error.name : typeof error,
  errorCode: plainCode(error),
})

/**
 * The return type `never` tells the compiler that nothing after a call to this runs.
 */
export function throwManagedConfigWriteError(action: string, error: unknown, log: Logger): never {
  log.error('managed SSH config write failed', { action, ...errorFacts(error) })
  switch (errorCode(error)) {
    case 'CONCURRENT_MODIFICATION':
      return throwIpcError(
        'SSH_CONFIG_CONCURRENT_MODIFICATION',
        'The SSH configuration changed on disk. Reload it and try again.',
      )
    case 'OWNERSHIP_REQUIRED':
      return throwIpcError(
        'SSH_CONFIG_OWNERSHIP_REQUIRED',
        'The existing Marnu SSH config is not owned by Marnu; add the ownership marker or choose another file.',
      )
    case 'WRITE_TOKEN_REQUIRED':
      return throwIpcError('INTERNAL', 'Unable to prepare a safe SSH configuration update. No changes were made.')
    case 'HOST_EXISTS':
      return throwIpcError('ALREADY_EXISTS', 'The SSH configuration already has a host of this name.')
    case 'HOST_NOT_FOUND':
      return throwIpcError('SSH_CONFIG_RELOAD_REQUIRED', 'The host is no longer in the file. Reload it and try again.')
    // Errors without a code land here too, as do those of the file system, such as "EACCES".
    default:
      return throwIpcError('SSH_CONFIG_IO_FAILED', 'The SSH configuration could not be written. No changes were made.')
  }
}

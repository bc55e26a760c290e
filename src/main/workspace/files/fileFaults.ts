import { IpcError, isIpcError } from '@marnu/maker-shared/ipcErrors'
import { errorCode, errorText } from '../../foundation/errorCode'

const CODES = {
  ENOENT: 'NOT_FOUND',
  ENOTDIR: 'NOT_FOUND',
  EEXIST: 'ALREADY_EXISTS',
  EACCES: 'PERMISSION_DENIED',
  EPERM: 'PERMISSION_DENIED',
  EROFS: 'PERMISSION_DENIED',
} as const

/** What the file system refuses reaches the page with a code that it can explain. */
export async function withFileFaults<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work()
  } catch (error) {
    const code = errorCode(error) ?? ''
    if (isIpcError(error) || !Object.hasOwn(CODES, code)) throw error
    throw new IpcError(CODES[code as keyof typeof CODES], errorText(error))
  }
}

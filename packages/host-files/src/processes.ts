import { errorCode } from './errorCode'

/** Whether any process has this id now. It may be a later one than you think of. */
export function isProcessRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return errorCode(error) !== 'ESRCH' // others mean that it belongs to somebody else
  }
}

import { execFileSync } from 'node:child_process'
import { errorCode } from './errorCode'

/** Whether any process has this id now. It may be a later one than you think of. */
export function isProcessRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    return errorCode(error) !== 'ESRCH' // others mean that it belongs to somebody else
  }
}

/**
 * Ends a process with all that it has started. It must lead a group (`detached`), except on Windows, where there are none
 * and no signal can be heard. False: it had ended already.
 */
export function endProcessGroup(pid: number, signal: NodeJS.Signals): boolean {
  try {
    if (process.platform !== 'win32') return process.kill(-pid, signal)
    execFileSync('taskkill', ['/PID', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true, timeout: 5000 })
    return true
  } catch {
    return false
  }
}

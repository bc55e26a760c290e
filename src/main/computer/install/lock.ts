/*
 * Removes the lock folder when the process id in its `info` file belongs to no running process,
 * and answers whether it did.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

/** Takes away the mark of an installer that has died. Never fails. */
export async function clearStaleCuaInstallLock(
  lockDir: string,
  isAlive: (pid: number) => boolean,
  log: Pick<Logger, 'info' | 'debug'>,
): Promise<boolean> {
  try {
    const info = await fs.readFile(path.join(lockDir, 'info'), 'utf8').catch(() => '')
    // Without a readable `info` the text is empty and this gives NaN, so a lock with an unknown
    // owner stays in place.
    const pid = Number(/^pid=(\d+)\s*$/m.exec(info)?.[1])
    if (!pid || isAlive(pid)) return false
    await fs.rm(lockDir, { recursive: true, force: true })
    log.info('cleared stale cua-driver install lock left by a dead installer', { lockDir, pid })
    return true
  } catch (error) {
    log.debug('stale cua-driver install lock preflight failed (ignored)', { error: errorText(error) })
    return false
  }
}

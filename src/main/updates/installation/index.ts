import fs from 'node:fs'
import path from 'node:path'
import type { Logger } from '../../foundation/types'
import {
  checkDebianManagedInstallation,
  findLinuxUserInstallation,
  formatLinuxProbeError,
  missingLinuxUserInstallTools,
  START_FILE,
} from './linuxInstallation'

/**
 * How the running app was installed. "clone": from the sources. "by-hand": a release in a place of which nobody knows who
 * looks after it. The others can be replaced, and have all their versions below one folder.
 */
export type Installation =
  { readonly kind: 'clone' | 'by-hand' } | { readonly kind: 'user' | 'system'; readonly prefix: string }

/** What is run to replace the system's own installation. */
const SYSTEM_TOOLS = ['pkexec', 'dpkg', 'sha256sum', 'mktemp']

export async function findInstallation(
  appDir: string,
  home: string,
  log: Pick<Logger, 'info' | 'warn'>,
): Promise<Installation> {
  const executable = path.join(appDir, START_FILE)
  if (!fs.existsSync(executable)) return { kind: 'clone' }
  // Windows gives every file the owner 0.
  const own = findLinuxUserInstallation(executable, home, process.getuid?.() ?? 0)
  if (own) return { kind: 'user', prefix: own.prefix }
  if (process.platform !== 'linux') return { kind: 'by-hand' }
  let ownership = await checkDebianManagedInstallation(executable)
  // At the start the computer may have too much else to do.
  if (ownership.status === 'error') ownership = await checkDebianManagedInstallation(executable)
  if (ownership.status === 'error') {
    log.warn(`the package manager could not be asked: ${formatLinuxProbeError(ownership.error, executable)}`)
  }
  if (ownership.status !== 'managed') return { kind: 'by-hand' }
  const missing = await missingLinuxUserInstallTools(SYSTEM_TOOLS)
  if (!missing.length) return { kind: 'system', prefix: path.resolve(appDir, '../..') }
  log.info(`the app can't update itself here without: ${missing.join(', ')}`)
  return { kind: 'by-hand' }
}

/*
 * Starts the helper process for watching folders with a copy of the host's environment, to which
 * it adds the resolved path of the watcher module when that can be found.
 */
import { createRequire } from 'node:module'
import type { Helper, Shell } from '../../../../shell/types'
import { createLogger } from '../../../foundation/logger'
import { WATCHER_MODULE_VARIABLE } from './watcherProtocol'

const SCRIPT = 'watcherHostProcess'

export function startWatcherHost(shell: Pick<Shell, 'startHelper'>): Helper {
  const log = createLogger('watcher-host')
  const env: Record<string, string> = {}
  // `process.env` is typed with values that may be undefined, while the helper's environment takes
  // strings only.
  for (const [name, value] of Object.entries(process.env)) if (value !== undefined) env[name] = value
  try {
    env[WATCHER_MODULE_VARIABLE] = createRequire(import.meta.url).resolve('@parcel/watcher')
  } catch (error) {
    log.warn('the watcher module could not be resolved; the helper loads it by its name', { error })
  }
  const helper = shell.startHelper(SCRIPT, { serviceName: 'tovra-watcher-host', env })
  log.info(`watcher host forked: ${SCRIPT}`)
  return helper
}

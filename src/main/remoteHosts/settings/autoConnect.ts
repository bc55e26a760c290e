/*
 * Starts unattended connections, all at once, to the wanted hosts that the pool knows and that are
 * not ready. The promise resolves when every attempt has ended, whether or not it succeeded.
 */
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { SshPool } from '../types'
import type { HostPreferenceStore } from './preferences'

/** Connects the hosts of which the user wants it, each by itself. */
export async function startAutoConnectHostsBackground(
  preferences: Pick<HostPreferenceStore, 'autoConnecting'>,
  pool: SshPool,
  log: Logger,
): Promise<void> {
  const wanted = preferences.autoConnecting()
  if (!wanted.length) return log.debug('autoConnect: no autoConnect prefs set, skipping')
  // The pool must be filled before it is asked for hosts, or wanted ones could look missing.
  await pool.ensureHydrated()
  const hostIds = wanted.filter((id) => pool.get(id) && pool.get(id)?.getStatus() !== 'ready')
  if (!hostIds.length) return log.debug('autoConnect: all prefs hosts already ready or missing')
  log.info('autoConnect: starting background connect', { hostIds })
  // Each attempt handles its own failure, so one unreachable host neither rejects the whole nor
  // hides the others' results.
  await Promise.all(
    hostIds.map((hostId) =>
      pool.connect(hostId, { isUnattended: true }).then(
        () => log.info('autoConnect: connected', { hostId }),
        (error) => log.warn('autoConnect: connect failed (non-fatal)', { hostId, error: errorText(error) }),
      ),
    ),
  )
}

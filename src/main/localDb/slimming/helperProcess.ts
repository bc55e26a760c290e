/*
 * Starts the slimming helper process in the system's temporary directory, with the environment
 * from helperEnvironment, and answers its handle.
 */
import os from 'node:os'
import type { Helper, Shell } from '../../../shell/types'
import { helperEnvironment } from '../../foundation/helperEnvironment'

export function forkDbSlimmingHelperProcess(shell: Pick<Shell, 'startHelper'>): Helper {
  return shell.startHelper('dbSlimmingMaintenanceProcess', {
    serviceName: 'marnu-database-cleanup',
    workingDir: os.tmpdir(),
    env: helperEnvironment(),
  })
}

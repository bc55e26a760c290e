import os from 'node:os'
import type { Helper, Shell } from '../../../shell/types'

const KEPT_VARIABLES = ['PATH', 'SystemRoot', 'WINDIR', 'TEMP', 'TMP', 'TMPDIR', 'LANG', 'LC_ALL']

export function forkDbSlimmingHelperProcess(shell: Pick<Shell, 'startHelper'>): Helper {
  const env = Object.fromEntries(
    KEPT_VARIABLES.flatMap((name) => {
      const value = process.env[name]
      return value === undefined ? [] : [[name, value]]
    }),
  )
  return shell.startHelper('dbSlimmingMaintenanceProcess', {
    serviceName: 'marnu-database-cleanup',
    workingDir: os.tmpdir(),
    env,
  })
}
